// Who is signed in, for those who want that.
import { signal } from "@preact/signals";
import type { ComponentChildren } from "preact";
import { useEffect } from "preact/hooks";
import { Beside } from "../parts/beside";
import { Line } from "../parts/line";
import { close, Opens } from "../parts/opened";
import { call, listen } from "../program";
import type { AuthSessionState, Commands, UserPersonalProfile } from "../program_types";

export const session = signal<AuthSessionState | null>(null);
call("get_auth_state").then((now) => {
  session.value = now;
});
listen("auth-state-changed", (now) => {
  session.value = now;
  isWaiting.value = false;
});
listen("auth-login-error", (message) => {
  if (!isWaiting.value) return; // any web page can open a link that fails
  isWaiting.value = false;
  problem.value = message;
});

const ways = signal<Commands["get_sign_in_ways"]["answer"] | null>(null);
const isWaiting = signal(false); // for the browser
const problem = signal("");

const attempt = async (work: Promise<unknown>) => {
  problem.value = "";
  try {
    await work;
    return true;
  } catch (error) {
    problem.value = (error as Error).message;
    return false;
  }
};

const nameOf = ({ accountId, displayName, email }: NonNullable<AuthSessionState["currentAccount"]>) =>
  accountId === "peravinth:local_owner" ? "the owner of this computer" : (displayName ?? email);

export function Account() {
  if (!session.value) return null;
  const { currentAccount } = session.value;
  return (
    <section>
      <h2 class="row grey">Account</h2>
      <div class="row">
        <span>
          {currentAccount ? `Signed in as ${nameOf(currentAccount)}` : "Nobody is signed in, and nobody has to be"}
        </span>
        <Opens what={currentAccount ? SignedIn : SignIn}>{currentAccount ? "Show it" : "Sign in"}</Opens>
      </div>
    </section>
  );
}

function Way({ name, onChoose, children }: { name: string; onChoose: () => void; children: ComponentChildren }) {
  return (
    <li class="row">
      <button type="button" class="do" onClick={onChoose}>
        {name}
      </button>
      <small>{children}</small>
    </li>
  );
}

function SignIn() {
  useEffect(() => {
    problem.value = "";
    call("get_sign_in_ways").then((found) => {
      ways.value = found;
    });
  }, []);
  if (session.value?.currentAccount) return <SignedIn />;
  const inBrowser = async (start: () => Promise<unknown>) => {
    isWaiting.value = true;
    // A page that was left open keeps nobody from beginning anew.
    if (!(await attempt(call("cancel_browser_login").then(start)))) isWaiting.value = false;
  };
  return (
    <Beside name="Sign in" onClose={close}>
      {isWaiting.value ? (
        <div class="row">
          <span>Go on in your browser.</span>
          <button
            type="button"
            class="do"
            onClick={async () => {
              await call("cancel_browser_login");
              isWaiting.value = false;
            }}
          >
            Give up
          </button>
        </div>
      ) : (
        ways.value && (
          <ul>
            {ways.value.organisation && (
              <Way
                name={`With ${ways.value.organisation}`}
                onChoose={() => inBrowser(() => call("start_organisation_login"))}
              >
                Your organization says who you are. Its work then has a memory of its own here.
              </Way>
            )}
            {ways.value.google && (
              <Way name="With Google" onChoose={() => inBrowser(() => call("start_google_login"))}>
                Your computers can meet in a hidden folder of your Google Drive.
              </Way>
            )}
            {ways.value.microsoft && (
              <Way name="With Microsoft" onChoose={() => inBrowser(() => call("start_microsoft_login"))}>
                Your computers can meet in a folder of your OneDrive.
              </Way>
            )}
            {ways.value.portal && <PortalWay />}
            {ways.value.emailLink && <MailWay />}
            <Way name="As the owner of this computer" onChoose={() => attempt(call("login_peravinth_local"))}>
              Puts your name here. No service is asked.
            </Way>
          </ul>
        )
      )}
      {problem.value && <p role="alert">{problem.value}</p>}
    </Beside>
  );
}

const email = signal("");
const password = signal("");
const code = signal("");
const sent = signal<{ way: "portal" | "mail"; challenge: string } | null>(null);

interface FormProps {
  verb: string;
  isReady: boolean;
  onSend: () => void;
  children: ComponentChildren;
}
const Form = ({ verb, isReady, onSend, children }: FormProps) => (
  <form
    onSubmit={(event) => {
      event.preventDefault();
      if (isReady) onSend();
    }}
  >
    {children}
    {isReady && (
      <div class="row">
        <button type="submit" class="do">
          {verb}
        </button>
      </div>
    )}
  </form>
);

const wanted = signal<"portal" | "mail" | null>(null);

function PortalWay() {
  if (wanted.value !== "portal")
    return (
      <Way
        name="With a Vembra account"
        onChoose={() => {
          wanted.value = "portal";
        }}
      >
        Your profile follows you to your other computers.
      </Way>
    );
  if (sent.value?.way === "portal") return <TypedCode />;
  const signIn = async () => {
    const typed = password.value;
    password.value = "";
    if (typed) return attempt(call("portal_login_password", { email: email.value, password: typed }));
    return attempt(
      call("portal_request_email_code", { email: email.value }).then(({ challengeToken }) => {
        sent.value = { way: "portal", challenge: challengeToken };
      }),
    );
  };
  return (
    <li class="row">
      <Form
        verb={password.value ? "Sign in" : "Send me a code instead"}
        isReady={email.value.includes("@")}
        onSend={signIn}
      >
        <Line name="E-mail address" text={email} autofocus />
        <Line name="Password" text={password} isSecret />
      </Form>
    </li>
  );
}

function MailWay() {
  if (wanted.value !== "mail")
    return (
      <Way
        name="With a code by e-mail"
        onChoose={() => {
          wanted.value = "mail";
        }}
      >
        A profile with an address that is shown to be yours.
      </Way>
    );
  if (sent.value?.way === "mail") return <TypedCode />;
  const send = () =>
    attempt(
      call("request_email_magic_link", { email: email.value }).then(({ challengeId }) => {
        sent.value = { way: "mail", challenge: challengeId };
      }),
    );
  return (
    <li class="row">
      <Form verb="Send the code" isReady={email.value.includes("@")} onSend={send}>
        <Line name="E-mail address" text={email} autofocus />
      </Form>
    </li>
  );
}

function TypedCode() {
  const check = async () => {
    if (!sent.value) return;
    const { way, challenge } = sent.value;
    const isRight = await attempt(
      way === "portal"
        ? call("portal_verify_email_code", { email: email.value, challengeToken: challenge, otp: code.value })
        : call("verify_email_challenge", { challengeId: challenge, tokenOrCode: code.value }),
    );
    code.value = "";
    if (isRight) sent.value = null;
  };
  return (
    <li class="row">
      <Form verb="Sign in" isReady={code.value.trim() !== ""} onSend={check}>
        <Line name="Code" hint={`The code that was sent to ${email.value}`} text={code} autofocus />
      </Form>
      <button
        type="button"
        class="do"
        onClick={() => {
          sent.value = null;
        }}
      >
        Use another address
      </button>
    </li>
  );
}

const profile = signal<UserPersonalProfile | null>(null);
const LINES = { fullName: "Name", role: "Role", company: "Company" } as const;
const written = { fullName: signal(""), role: signal(""), company: signal("") };
const isChanged = signal(false);

function SignedIn() {
  useEffect(() => {
    problem.value = "";
    wanted.value = null;
    call("get_user_personal_profile").then((now) => {
      profile.value = now;
      isChanged.value = false;
      for (const key of Object.keys(LINES) as (keyof typeof LINES)[]) written[key].value = now[key];
    });
  }, []);
  const account = session.value?.currentAccount;
  if (!account) return <SignIn />;
  const save = async () => {
    if (!profile.value) return;
    const { fullName, role, company } = written;
    const timezone = Intl.DateTimeFormat().resolvedOptions().timeZone;
    const changed = { fullName: fullName.value, role: role.value, company: company.value, timezone };
    if (await attempt(call("save_user_personal_profile", { profile: { ...profile.value, ...changed } })))
      isChanged.value = false;
    session.value = await call("get_auth_state");
  };
  return (
    <Beside name="Your account" onClose={close}>
      {account.accountId !== "peravinth:local_owner" && <p>{account.email}</p>}
      <Form verb="Keep it" isReady={isChanged.value} onSend={save}>
        {(Object.keys(LINES) as (keyof typeof LINES)[]).map((key) => (
          <Line
            key={key}
            name={LINES[key]}
            text={written[key]}
            onWrite={() => {
              isChanged.value = true;
            }}
          />
        ))}
      </Form>
      <p class="grey">Signing out takes nothing from your memory.</p>
      <div class="row">
        <button
          type="button"
          class="do"
          onClick={async () => {
            if (await attempt(call("logout"))) close();
          }}
        >
          Sign out
        </button>
      </div>
      {problem.value && <p role="alert">{problem.value}</p>}
    </Beside>
  );
}
