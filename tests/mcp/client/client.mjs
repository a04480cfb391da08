// Starts vembra-mcp as assistants do: through the protocol's public client, with the nearly empty environment that it gives
// to servers. Its callTool refuses answers that don't fit the announced schemas. Two generations of the client are in use;
// the newer one never sends "initialize" to a server that knows its version of the protocol. Both ask over pipes and over
// HTTP.
import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import * as newer from '@modelcontextprotocol/client';
import { StdioClientTransport as NewerTransport } from '@modelcontextprotocol/client/stdio';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import { CreateMessageRequestSchema, ElicitRequestSchema } from '@modelcontextprotocol/sdk/types.js';

const bin = process.argv[2];
const home = mkdtempSync(join(tmpdir(), 'vembra-client-'));
process.env.HOME = home;
for (const name of ['XDG_DATA_HOME', 'XDG_CONFIG_HOME', 'LOCALAPPDATA', 'USERPROFILE', 'DBUS_SESSION_BUS_ADDRESS'])
  delete process.env[name];

const token = 'a long token for the test';
const started = [];
// A server of its own, once it listens.
async function overHttp(Transport, { command, args }) {
  const server = spawn(command, [...args, '--transport', 'http', '--port', '0', '--bearer-token-stdin']);
  started.push(server);
  server.stdin.end(token);
  let log = '';
  for await (const text of server.stderr) {
    log += text;
    const [, address] = log.match(/listening on (\S+)\n/) ?? [];
    if (address) return new Transport(new URL(address), { requestInit: { headers: { Authorization: `Bearer ${token}` } } });
  }
  throw new Error(`The server ended: ${log}`);
}

try {
  const note = join(home, 'harbour.txt');
  writeFileSync(note, 'The harbour closes at nine in winter. The ferry to Sandholm leaves from pier four.\n'.repeat(3));
  const database = join(home, 'memory.db');
  const command = (name, fields) =>
    JSON.parse(execFileSync(join(bin, 'vembra-call'), [database, name, JSON.stringify(fields)]));
  const { artifactId } = command('ingest_document_path', { filePath: note });

  const questions = {
    ask_memory: { query: 'Where does the ferry to Sandholm leave from?' },
    search_workstream: { query: 'ferry' },
    search_documents: { query: 'ferry Sandholm' },
    get_document_chunks: { artifact_id: artifactId },
    get_daily_standup: { target_platform: 'slack' },
    get_morning_briefing: {},
    get_project_context: {},
    get_active_context: {},
    get_handoff_prompt: {},
    record_decision: { title: 'Slate', content: 'It lasts longer than tiles.' },
  };
  const aboutTheFerry = ['ask_memory', 'search_documents', 'get_document_chunks'];
  const server = { command: join(bin, 'vembra-mcp'), args: ['--db', database], stderr: 'ignore' };
  const me = { name: 'test', version: '1' };
  const older = () => new Client(me);
  const newest = (offers) => new newer.Client(me, { ...offers, versionNegotiation: { mode: { pin: '2026-07-28' } } });
  for (const [client, transport] of [
    [older(), new StdioClientTransport(server)],
    [older(), await overHttp(StreamableHTTPClientTransport, server)],
    [newest(), new NewerTransport(server)],
    [newest(), await overHttp(newer.StreamableHTTPClientTransport, server)],
  ]) {
    await client.connect(transport);
    const { tools } = await client.listTools();
    assert.deepEqual(tools.map((tool) => tool.name).sort(), Object.keys(questions).sort());
    for (const [name, question] of Object.entries(questions)) {
      const answer = await client.callTool({ name, arguments: question });
      const isAnswered = name !== 'record_decision'; // nobody can ask the user of these clients
      assert.equal(answer.isError, !isAnswered, `${name}: ${answer.content[0].text}`);
      if (aboutTheFerry.includes(name)) assert.match(answer.content[0].text, /pier four/, name);
    }
    const { resources } = await client.listResources();
    assert.equal(resources.length, 4);
    for (const { uri, mimeType } of resources) {
      const [content] = (await client.readResource({ uri })).contents;
      assert.equal(content.mimeType, mimeType);
      assert.match(content.text, /^<vembra_memory_context /);
    }
    const { prompts } = await client.listPrompts();
    assert.equal(prompts.length, 3);
    for (const { name } of prompts)
      assert.match((await client.getPrompt({ name })).messages[0].content.text, /<vembra_memory_context /);
    const refused = await client.callTool({ name: 'search_documents', arguments: { query: 'x', vault_id: 'org:other' } });
    assert.equal(refused.isError, true);
    if (client instanceof newer.Client) {
      const subscription = await client.listen({ toolsListChanged: true });
      assert.deepEqual(subscription.honoredFilter, {});
      await subscription.close();
    }
    await client.close();
  }

  // What the server asks them. The newest protocol has it asked by an answer, an earlier one by a request.
  let user;
  const model = ({ messages }) => {
    assert.match(messages[0].content.text, /pier four/);
    return { model: 'test', role: 'assistant', content: { type: 'text', text: 'From the fourth pier.' } };
  };
  const withEachClient = async (talk) => {
    const offers = { capabilities: { elicitation: { form: {}, url: {} }, sampling: {} } };
    const olderKinds = [ElicitRequestSchema, CreateMessageRequestSchema];
    const newerKinds = ['elicitation/create', 'sampling/createMessage'];
    for (const [client, transport, [elicitation, sampling]] of [
      [new Client(me, offers), new StdioClientTransport(server), olderKinds],
      [new Client(me, offers), await overHttp(StreamableHTTPClientTransport, server), olderKinds],
      [new newer.Client(me, offers), new NewerTransport(server), newerKinds],
      [new newer.Client(me, offers), await overHttp(newer.StreamableHTTPClientTransport, server), newerKinds],
      [newest(offers), new NewerTransport(server), newerKinds],
      [newest(offers), await overHttp(newer.StreamableHTTPClientTransport, server), newerKinds],
    ]) {
      client.setRequestHandler(elicitation, ({ params }) => user(params));
      client.setRequestHandler(sampling, ({ params }) => model(params));
      await client.connect(transport);
      await talk(async (name, more) => {
        const { content, isError } = await client.callTool({ name, arguments: { ...questions[name], ...more } });
        return [content[0].text, isError];
      });
      await client.close();
    }
  };
  await withEachClient(async (call) => {
    user = () => ({ action: 'decline' });
    assert.deepEqual(await call('record_decision'), ['Decision recording cancelled by user confirmation.', true]);
    user = ({ message }) => ({ action: 'accept', content: { confirmed: message.includes('"Slate"') } });
    assert.equal((await call('record_decision'))[1], false);
    assert.match((await call('ask_memory', { tier: 'sampling' }))[0], /^<vembra_memory_context .*>\nFrom the fourth pier\.\n</);
  });
  command('wrap_vault_key', { passphrase: 'four ferries at the pier' });
  await withEachClient(async (call) => {
    const shown = [];
    user = ({ url }) => {
      shown.push(url);
      return { action: 'accept' };
    };
    assert.match((await call('ask_memory'))[0], /VAULT_LOCKED/);
    assert.deepEqual(shown, ['https://localhost/vembra-unlock']);
  });
  console.log('Both public clients got an answer from every tool');
} finally {
  for (const server of started) server.kill();
  rmSync(home, { recursive: true, force: true });
}
