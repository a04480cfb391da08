export function Today() {
  return (
    <main>
      <div class="row">
        <h1>Nothing is noted yet.</h1>
      </div>
    </main>
  );
}
