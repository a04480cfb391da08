export function Settings() {
  return (
    <main>
      <div class="row">
        <h1>There is nothing to set yet.</h1>
      </div>
    </main>
  );
}
