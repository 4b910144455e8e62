import type { PageEnd } from '../page-protocol';

interface FilePaths extends Pick<PageEnd, 'fileAt' | 'setPaths'> {
  /** Empty for a file that the person did not drop or pick. */
  pathOf(file: File): string;
}

/**
 * Only the host can learn a file's path, and a page wants it without waiting. So a drop or a pick is held back until
 * the host has answered, and is then sent again.
 */
export function watchFiles(askHost: (batch: string) => void): FilePaths {
  const paths = new WeakMap<File, string>();
  const held = new Map<string, { files: File[]; release(): void }>();
  let lastBatch = 0;

  function hold(event: Event, files: File[], release: () => void): void {
    const batch = String(++lastBatch);
    event.stopImmediatePropagation();
    held.set(batch, { files, release });
    askHost(batch);
  }

  function onDrop(event: DragEvent): void {
    const files = [...(event.dataTransfer?.files ?? [])];
    // A file field takes the drop itself, and then tells of a change.
    if (!event.isTrusted || files.length === 0 || fileField(event)) return;
    event.preventDefault();
    const { clientX, clientY, altKey, ctrlKey, metaKey, shiftKey } = event;
    const again = () => {
      const dataTransfer = new DataTransfer();
      for (const file of files) dataTransfer.items.add(file);
      const pointer = { clientX, clientY, altKey, ctrlKey, metaKey, shiftKey };
      return new DragEvent('drop', { ...pointer, dataTransfer, bubbles: true, cancelable: true, composed: true });
    };
    const path = event.composedPath();
    hold(event, files, () => dropAgain(path, again));
  }

  function onChange(event: Event): void {
    const field = fileField(event);
    const files = [...(field?.files ?? [])];
    if (!event.isTrusted || files.length === 0) return;
    hold(event, files, () => field?.dispatchEvent(new Event('change', { bubbles: true })));
  }

  addEventListener('drop', onDrop, { capture: true });
  addEventListener('change', onChange, { capture: true });

  return {
    pathOf: (file) => paths.get(file) ?? '',
    fileAt: (batch, index) => held.get(batch)?.files[index] ?? null,
    setPaths(batch, found) {
      const waiting = held.get(batch);
      if (!waiting) return;
      held.delete(batch);
      for (const [index, file] of waiting.files.entries()) paths.set(file, found[index] ?? '');
      waiting.release();
    },
  };
}

/** The page may have drawn the target anew meanwhile. If nothing of the old drawing takes the files, what stands around it does. */
function dropAgain(path: EventTarget[], again: () => DragEvent): void {
  const [target] = path;
  const around = path.find((each) => !(each instanceof Node) || each.isConnected);
  const isTaken = target?.dispatchEvent(again()) === false;
  if (!isTaken && around !== target) around?.dispatchEvent(again());
}

function fileField({ target }: Event): HTMLInputElement | null {
  return target instanceof HTMLInputElement && target.type === 'file' ? target : null;
}
