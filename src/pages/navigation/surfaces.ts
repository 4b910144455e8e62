/** Surfaces for panels that are drawn inside a module. */
import './workspace.css';
import { el, fill } from '#pages/kit/el';
import { runApart } from '#pages/kit/listeners';
import type { HeaderMeta, Surface, WindowSurface } from '#pages/kit/surfaces';

/** Lets a panel that was written for a sheet keep its look in the window. */
export function guard(surface: Surface, signal: AbortSignal): Surface {
  surface.root.classList.add('modal', 'sheet', 'tc-dialog');
  return { ...surface, onClose: (action) => (signal.aborted ? action() : surface.onClose(action)) };
}

export function clearSlots({ root, footer }: Pick<Surface, 'root' | 'footer'>): void {
  fill(root);
  root.removeAttribute('style');
  fill(footer);
  footer.style.display = '';
}

/** A surface for one view of a module. It ends when it is disposed of, or with its parent. */
export function childSurface(parent: Surface, root: HTMLElement, { keepTitle = false } = {}): WindowSurface {
  const life = new AbortController();
  const { signal } = life;
  const actions = el('div', { class: 'tc-actions' });
  const closeActions: (() => void)[] = [];
  let hasChips = false;

  function dispose(): void {
    if (signal.aborted) return;
    life.abort();
    if (hasChips) parent.setHeader?.({ chips: [] });
    for (const action of closeActions) runApart(action);
    actions.remove();
  }

  function setHeader(meta: HeaderMeta): void {
    if (signal.aborted) return;
    if (meta.chips) hasChips = meta.chips.length > 0;
    parent.setHeader?.(meta);
  }

  parent.actions.append(actions);
  parent.onClose(dispose);
  return {
    kind: parent.kind,
    root,
    actions,
    footer: parent.footer,
    signal,
    setTitle: keepTitle ? () => {} : parent.setTitle,
    setHeader: parent.setHeader && setHeader,
    onEscape(action) {
      if (!signal.aborted) parent.onEscape(() => !signal.aborted && action());
    },
    close: parent.close,
    onClose: (action) => (signal.aborted ? runApart(action) : void closeActions.push(action)),
    dispose,
  };
}
