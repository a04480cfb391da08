// A question beside another program. The round button beneath belongs to the window itself.
export function Companion() {
  return (
    <main class="companion">
      <input class="write" autofocus placeholder="Ask" aria-label="Ask" />
    </main>
  );
}
