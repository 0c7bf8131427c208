const readImage = async (url: string): Promise<Blob> => (await fetch(url)).blob();

export async function copyImage(url: string): Promise<void> {
  const image = await readImage(url);
  const png = image.type === 'image/png' ? image : await toPng(image);
  await navigator.clipboard.write([new ClipboardItem({ [png.type]: png })]);
}

/** The clipboard takes no other kind of picture. */
async function toPng(image: Blob): Promise<Blob> {
  const bitmap = await createImageBitmap(image);
  const canvas = new OffscreenCanvas(bitmap.width, bitmap.height);
  canvas.getContext('2d')?.drawImage(bitmap, 0, 0);
  return canvas.convertToBlob({ type: 'image/png' });
}

/** Browsers open no "data:" address in a tab, so the picture gets one of its own. */
export async function openImageInTab(url: string): Promise<void> {
  window.open(URL.createObjectURL(await readImage(url)), '_blank');
}
