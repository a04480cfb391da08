export function Projects() {
  return (
    <main>
      <div class="row">
        <h1>No project is known yet.</h1>
      </div>
    </main>
  );
}
