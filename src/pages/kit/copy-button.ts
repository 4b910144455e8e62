import { Check, Copy } from 'lucide';
import { button, iconButton } from './button';
import { icon } from './icon';
import { speak, toast } from './toast';

const TICK_MS = 1500;

interface CopyOptions {
  /** What is copied, for the spoken label: "IBAN" gives "Copy IBAN". */
  what: string;
  /** Shows this label beside the icon. */
  label?: string;
  onCopied?: () => void;
}

/** Puts a text on the clipboard and shows a tick for a moment. */
export function copyButton(text: string | (() => string), { what, label, onCopied }: CopyOptions): HTMLButtonElement {
  const onClick = async (control: HTMLButtonElement) => {
    await navigator.clipboard.writeText(typeof text === 'string' ? text : text());
    control.querySelector('.k-icon')?.replaceWith(icon(Check));
    setTimeout(() => control.querySelector('.k-icon')?.replaceWith(icon(Copy)), TICK_MS);
    if (onCopied) onCopied();
    else speak(`Copied ${what}`);
  };
  return label ? button(label, { icon: Copy, onClick }) : iconButton(Copy, `Copy ${what}`, { size: 'small', onClick });
}

/** Copies a text and says so. When the clipboard refuses, nothing is said. */
export function copyAndTell(what: string, text: string): Promise<void> {
  return navigator.clipboard.writeText(text).then(
    () => toast(`Copied ${what} ${text}`),
    () => undefined,
  );
}

/**
 * Copies a text and toasts the given words, which need not repeat it. When the clipboard refuses, `refused` is said, or
 * else the failure thrown.
 */
export async function copyAndSay(text: string, words: string, refused?: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(text);
  } catch (error) {
    if (!refused) throw error;
    return toast(refused, { tone: 'error' });
  }
  toast(words);
}
