/** A heading over some lines; nothing where there are none. */
export function Listed({ name, items: all }: { name: string; items: (string | false | null | undefined)[] }) {
  const items = all.filter(Boolean);
  if (items.length === 0) return null;
  return (
    <section>
      <h2 class="row grey">{name}</h2>
      <ul>
        {items.map((item) => (
          <li key={item} class="row">
            {item}
          </li>
        ))}
      </ul>
    </section>
  );
}
