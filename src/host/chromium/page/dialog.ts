/** The page of the small window that stands in for the system's dialogs. */
import styles from './dialog.css' with { type: 'text' };
import { element } from './elements';

export interface DialogForm {
  message: string;
  detail?: string;
  buttons: string[];
  /** Asks for a path, starting from this one. */
  path?: string;
  /** Asks for files. */
  files?: { accept: string; multiple: boolean };
}

/**
 * `button` is an index into the form's `buttons`.
 */
export interface DialogAnswer {
  button: number;
  paths: string[];
}

/** `look` holds CSS declarations for the page's root. */
export async function ask(
  { message, detail = '', buttons, path, files }: DialogForm,
  look: string,
): Promise<DialogAnswer> {
  // The body is replaced below, so the parser must be done with the document first.
  if (document.readyState === 'loading') await new Promise((resolve) => addEventListener('DOMContentLoaded', resolve));
  const field = element('input', {
    ariaLabel: message,
    ...(files ? { type: 'file', ...files } : { value: path ?? '' }),
  });
  const keys = buttons.map((label) => element('button', {}, label));
  // Compared with undefined because an empty `path` still asks for one.
  const hasField = files !== undefined || path !== undefined;
  const form = element(
    'form',
    {},
    element('h1', {}, message),
    hasField ? field : element('p', {}, detail),
    element('footer', {}, ...keys),
  );
  document.documentElement.style.cssText = look;
  document.body = element('body', {}, element('style', {}, styles), form);
  (hasField ? field : keys[0])?.focus();

  return new Promise((resolve) => {
    addEventListener('contextmenu', (event) => event.preventDefault());
    // Escape counts as the last button, so callers must put the one that declines there. With OK
    // and Cancel it answers 1 and no paths.
    addEventListener('keydown', ({ key }) => key === 'Escape' && resolve({ button: buttons.length - 1, paths: [] }));
    form.addEventListener('submit', (event) => {
      event.preventDefault();
      // Without a submitting button the first one counts.
      const button = event.submitter instanceof HTMLButtonElement ? keys.indexOf(event.submitter) : 0;
      // If neither a path nor files were asked for, the unused field still yields one empty text,
      // unlike the empty list after Escape. Only the first answer counts, since a promise settles
      // once.
      resolve({ button, paths: [field.value.trim()] });
    });
  });
}
