export function Shield() {
  return (
    <main>
      <div class="row">
        <h1>Nothing is watched yet.</h1>
      </div>
    </main>
  );
}
