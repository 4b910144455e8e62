/** Photos of the delivery note. Each is sent as soon as it is chosen. */
import { bridge } from '#pages/kit/bridge';
import { button, runAction, setButtonLabel } from '#pages/kit/button';
import { el } from '#pages/kit/el';
import { toast } from '#pages/kit/toast';
import { plural } from '#shared/text';

const TYPES = 'image/jpeg,image/png,image/heic,image/heif,application/pdf';
const ADD = 'Add a photo of the delivery note…';

/** Null for a file that is empty or cannot be read. */
async function contentOf(file: File): Promise<string | null> {
  const reader = new FileReader();
  const { promise, resolve } = Promise.withResolvers<string | null>();
  // A data URL has the form "data:image/png;base64,AAAA", and the part after the comma is the
  // content. An empty file leaves nothing there, which becomes null.
  reader.onload = () => resolve(String(reader.result).split(',')[1] || null);
  reader.onerror = () => resolve(null);
  reader.readAsDataURL(file);
  return promise;
}

export function deliveryPhotos(mcId: number, order: string) {
  // Holds the ids that the answers gave, so an id that comes back twice counts as one photo.
  const documents = new Set<string>();
  // Already settled, so that documents() has nothing to wait for when no file was chosen.
  let sending = Promise.resolve();
  const picker = el('input', { type: 'file', accept: TYPES, multiple: '', hidden: '', 'aria-label': 'Delivery note' });
  const control = button(ADD, { onClick: () => picker.click() });

  async function send(files: readonly File[]): Promise<void> {
    // The files go one after another, and one that is unreadable or refused is reported without
    // holding up the rest.
    for (const file of files) {
      const b64 = await contentOf(file);
      if (!b64) {
        toast(`${file.name} could not be read`, { tone: 'error' });
        continue;
      }
      // The browser leaves the type empty when it cannot tell it.
      const mime = file.type || 'image/jpeg';
      const answer = await bridge.provPhoto(mcId, order, { b64, mime, kind: 'delivery_note' });
      if (answer.ok) documents.add(answer.doc);
      else toast(answer.error || `${file.name} was not added`, { tone: 'error' });
    }
    setButtonLabel(control, documents.size > 0 ? `${plural(documents.size, 'photo')} attached` : ADD);
  }

  picker.addEventListener('change', () => {
    // Copied before the picker is emptied, since emptying it clears its file list too.
    const files = [...(picker.files ?? [])];
    // Emptied, so that the same file can be chosen again.
    picker.value = '';
    void runAction(control, () => {
      sending = send(files);
      return sending;
    });
  });
  return {
    element: el('div', {}, control, picker),
    /** Waits for those under way. */
    async documents(): Promise<string[]> {
      // If sending broke off, the photos attached until then are still returned.
      await sending.catch(() => null);
      return [...documents];
    },
  };
}
