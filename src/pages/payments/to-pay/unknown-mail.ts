/** A mail from somebody unknown is accepted or discarded before anything else is done with it. */
import { confirmSheet } from '#pages/kit/sheets/ask';

export const MAIL_DONE = { accept: 'Accepted — Tolvik reads it now', discard: 'Discarded' };

export function confirmDiscard(): Promise<boolean> {
  return confirmSheet({
    title: 'Discard this mail?',
    message: 'It is declined as from an unknown sender. It can be reopened later.',
    confirmLabel: 'Discard',
    danger: true,
  });
}
