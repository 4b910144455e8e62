import { Upload } from 'lucide';
import { iconTile } from './avatar';
import { type Action, runAction } from './button';
import { type Content, el } from './el';
import type { Icon } from './icon';

type TakeFiles = (files: File[]) => unknown;

/** Lets files be dropped on an element, which is marked `data-dropping` while they hover over it. */
export function acceptDrops(target: HTMLElement, onFiles: TakeFiles): void {
  const carriesFiles = (event: DragEvent) => event.dataTransfer?.types.includes('Files') ?? false;
  const invite = (event: DragEvent) => {
    if (!carriesFiles(event)) return;
    event.preventDefault();
    event.stopPropagation();
    target.setAttribute('data-dropping', '');
  };
  // What is drawn anew under the pointer is entered, and a drop may follow before the pointer is over it.
  target.addEventListener('dragenter', invite);
  target.addEventListener('dragover', invite);
  target.addEventListener('dragleave', () => target.removeAttribute('data-dropping'));
  target.addEventListener('drop', (event) => {
    if (!carriesFiles(event)) return;
    event.preventDefault();
    event.stopPropagation();
    target.removeAttribute('data-dropping');
    const files = [...(event.dataTransfer?.files ?? [])];
    void runAction(target, () => onFiles(files));
  });
}

interface DropZoneOptions {
  title: string;
  hint?: Content;
  icon?: Icon;
  /** Gets every dropped file, so that it can say which it does not take. */
  onFiles: TakeFiles;
  /** The same by click or keyboard: opens the file dialog. */
  onChoose: Action;
}

export function dropZone({ title, hint, icon = Upload, onFiles, onChoose }: DropZoneOptions): HTMLElement {
  const zone = el(
    'button',
    { type: 'button', class: 'k-drop-zone' },
    iconTile(icon, { size: 32 }),
    el('strong', {}, title),
    hint && el('span', { class: 'k-muted' }, hint),
  );
  zone.addEventListener('click', () => runAction(zone, onChoose));
  acceptDrops(zone, onFiles);
  return zone;
}
