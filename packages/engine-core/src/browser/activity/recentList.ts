/** What happened last. A page may report one error a thousand times a second, so equal items count once. */
export class RecentList<Item extends object> {
  private readonly items = new Map<unknown, Item>();
  private readonly length: number;

  constructor(length: number) {
    this.length = length;
  }

  add(item: Item, key: unknown = JSON.stringify(item)): void {
    this.items.delete(key);
    this.items.set(key, item);
    if (this.items.size > this.length) this.items.delete(this.items.keys().next().value);
  }

  /** Empties the list. */
  take(): Item[] {
    const items = [...this.items.values()];
    this.items.clear();
    return items;
  }
}
