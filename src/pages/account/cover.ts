/** The full-window dialogs that stand before the workspace: the welcome, the sign-in and the setting-up. */
import './cover.css';
import { type Content, el } from '#pages/kit/el';

export interface Cover {
  element: HTMLElement;
  /** Fires when the cover is taken away. */
  signal: AbortSignal;
  close(): void;
}

export function openCover(label: string, className: string, ...content: Content[]): Cover {
  const life = new AbortController();
  const attributes = { class: `tc-cover ${className}`, role: 'dialog', 'aria-modal': 'true', 'aria-label': label };
  // The sidebar's application menu is covered, and Quit must stay within reach.
  const element = el('div', attributes, ...content, document.createElement('app-menu'));
  document.body.append(element);
  document.body.classList.add('signing-in');
  return {
    element,
    signal: life.signal,
    close() {
      life.abort();
      element.remove();
      document.body.classList.toggle('signing-in', document.querySelector('.tc-cover') !== null);
    },
  };
}
