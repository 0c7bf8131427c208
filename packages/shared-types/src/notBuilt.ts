/** Marks a member of a contract whose body belongs to work that has not landed yet. */
export function notBuilt(member: string): never {
  throw new Error(`${member} is not built yet.`);
}
