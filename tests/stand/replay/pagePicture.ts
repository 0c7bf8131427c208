/** A picture of a simple page with this heading, as base64. */
export async function drawPagePicture(heading: string, type = 'image/png'): Promise<string> {
  // Needs a browser page or worker, where `OffscreenCanvas` exists.
  const canvas = new OffscreenCanvas(1440, 900);
  const context = canvas.getContext('2d')!;
  const fill = (color: string, x: number, y: number, width: number, height: number) => {
    context.fillStyle = color;
    context.fillRect(x, y, width, height);
  };
  fill('#f7f5ef', 0, 0, 1440, 900);
  fill('#24483e', 0, 0, 1440, 88);
  context.fillStyle = '#ffffff';
  context.font = '600 32px sans-serif';
  context.fillText('Leaf & Kettle', 64, 56);
  context.fillStyle = '#1c1c1a';
  context.font = '600 56px sans-serif';
  context.fillText(heading, 64, 200);
  // Left edges are 64, 400, 736 and 1072. The last card ends at 1072 + 304 = 1376, which leaves 64
  // on the right as well.
  for (const place of [0, 1, 2, 3]) fill('#dfe7d8', 64 + place * 336, 264, 304, 360);
  for (const place of [0, 1, 2, 3]) fill('#b9c4b0', 64 + place * 336, 648, 200, 20);

  const bytes = new Uint8Array(await (await canvas.convertToBlob({ type })).arrayBuffer());
  // `btoa` wants one character per byte. Mapping byte by byte avoids a single call with as many
  // arguments as the picture has bytes. The result has no `data:` prefix.
  return btoa(Array.from(bytes, byte => String.fromCharCode(byte)).join(''));
}
