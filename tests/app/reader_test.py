"""A language model reads what was found: an answer, a "no" and an outdated version, in the window and for an assistant."""
import datetime
import http.server
import json
import os
import re
import subprocess
import sys
import threading

from desktop import Desktop, missing, wait_until

ENTER = "\ue007"
PASSAGE = re.compile(r"^\[(\d+)\] .*?\(\w+, (\d{4}-\d\d-\d\d).*\n((?:(?!\[\d+\] |===).*\n)*)", re.M)

if missing():
    print(f"Not tried, because these programs aren't installed: {', '.join(missing())}")
    sys.exit(77)


class Reader(http.server.BaseHTTPRequestHandler):
    """Says when something starts if a passage does, and believes the newest one."""

    def do_POST(self):
        prompt = json.loads(self.rfile.read(int(self.headers["Content-Length"])))["messages"]
        text = "\n".join(message["content"] for message in prompt)
        asked = prompt[-1]["content"].split()[-2]  # "… does the pilot start?"
        told = [(date, number, start[1]) for number, date, said in PASSAGE.findall(text)
                if (start := re.search(rf"{asked} starts on ([^.]*)\.", said))]
        _, number, start = max(told, default=("", "", ""))
        answer = f"The {asked} starts on {start} [{number}]." if told else "The passages do not mention it."
        self.send_response(200)
        self.end_headers()
        event = {"choices": [{"delta": {"content": answer}}]}
        self.wfile.write(f"data: {json.dumps(event)}\n\ndata: [DONE]\n\n".encode())

    def do_GET(self):
        self.send_response(200)
        self.end_headers()
        self.wfile.write(b'{"data": [{"id": "reader"}]}')

    def log_message(self, *_):
        pass


def ask_assistant(desktop, question):
    call = {"jsonrpc": "2.0", "id": 1, "method": "tools/call",
            "params": {"name": "ask_memory", "arguments": {"query": question, "tier": "local"}}}
    opening = {"jsonrpc": "2.0", "id": 0, "method": "initialize",
               "params": {"protocolVersion": "2025-06-18", "capabilities": {}, "clientInfo": {"name": "test", "version": "1"}}}
    ready = {"jsonrpc": "2.0", "method": "notifications/initialized"}
    said = subprocess.run([desktop.bin / "vembra-mcp"], env=desktop.environment, check=True, text=True,
                          stdout=subprocess.PIPE, stderr=subprocess.DEVNULL,
                          input="".join(json.dumps(message) + "\n" for message in (opening, ready, call))).stdout
    return json.loads(said.splitlines()[-1])["result"]["content"][0]["text"]


with Desktop(sys.argv[1]) as desktop, http.server.ThreadingHTTPServer(("127.0.0.1", 0), Reader) as model:
    threading.Thread(target=model.serve_forever, daemon=True).start()
    long_ago = datetime.datetime.now().timestamp() - 60 * 86_400
    for name, text in {"minutes.txt": "We talked about the tower. The pilot starts on 2 March.",
                       "plan.txt": "The pilot starts on 12 January.", "tower.txt": "The tower is 30 m high."}.items():
        (desktop.home / name).write_text(text)
    os.utime(desktop.home / "plan.txt", (long_ago, long_ago))
    desktop.remember(*(desktop.home / name for name in ("minutes.txt", "tower.txt", "plan.txt")))
    page = desktop.open_window()
    page.write("Next", ENTER)
    page.click("Skip")
    settings = page.call("get_llm_settings") | {"activeTier": "local", "activeProvider": "lmStudio",
                                                "localEndpoint": f"http://127.0.0.1:{model.server_port}"}
    page.call("update_llm_settings", settings=settings)

    page.write("Ask", "When does the pilot start?" + ENTER)
    page.waits_for("The pilot starts on 2 March.")
    wait_until(lambda: page.run("return document.querySelector('aside mark')?.textContent ?? ''"))
    assert "12 January" not in page.run("return document.querySelector('main .says').textContent")
    page.write("Ask", "When does the tower start?" + ENTER)
    page.waits_for("The passages do not mention it.")

    told = ask_assistant(desktop, "When does the pilot start?")
    assert "The pilot starts on 2 March [1]." in told and "Confidence: 100% (" in told, told
    told = ask_assistant(desktop, "When does the tower start?")
    assert "do not mention it." in told and "The tower is 30 m high." in told, told
    model.shutdown()
