/** An object address for the content of a base64 data address. The caller revokes it. */
export function dataUrlToBlobUrl(dataUrl: string): string {
  const type = /^data:([^;,]+)/.exec(dataUrl)?.[1] ?? 'application/octet-stream';
  const bytes = Uint8Array.from(atob(dataUrl.slice(dataUrl.indexOf(',') + 1)), (byte) => byte.charCodeAt(0));
  return URL.createObjectURL(new Blob([bytes], { type }));
}
