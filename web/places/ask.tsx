export function Ask() {
  return (
    <main>
      <div class="row">
        <h1>Nothing can be asked yet.</h1>
      </div>
    </main>
  );
}
