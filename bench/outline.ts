const OUTLINE_CHARS = 60_000;

/** The outline of a long page of a shop; no page is like another. */
export function outlineOf(page: number): string {
  let outline = '';
  for (let ref = 1; outline.length < OUTLINE_CHARS - 150; ref += 3) {
    outline += `- listitem [ref=e${ref}]:
  - link "Product ${page}-${ref}" [ref=e${ref + 1}] [cursor=pointer]
  - text: In stock, delivered tomorrow
  - button "Add to cart" [ref=e${ref + 2}]
`;
  }
  return outline;
}
