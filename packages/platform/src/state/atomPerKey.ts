/** One atom for each key, made when it is first asked for and kept as long as the page. */
export function atomPerKey<Atom>(create: (key: string) => Atom): (key: string) => Atom {
  const atoms = new Map<string, Atom>();
  return key => {
    const known = atoms.get(key);
    if (known) return known;
    const created = create(key);
    atoms.set(key, created);
    return created;
  };
}
