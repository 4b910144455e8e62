/*
 * Opens a sheet that, once confirmed, starts an e-mail draft to the support address with Company
 * and Bank lines to fill in. Nothing is sent from here.
 */
import { sheetNote } from '#pages/kit/sheets/card';
import { SUPPORT_EMAIL } from '#shared/addresses';
import { mailtoLink } from '#shared/mailto';
import { actionSheet } from './action-sheet';

export function openAskTolvikForBank(): void {
  actionSheet({
    title: 'Ask Tolvik to add a bank',
    note: 'Tolvik adds banks to your companies and sets their keys up — nothing to type here. The new bank arrives on this Mac with your sign-in.',
    body: sheetNote('Ask Tolvik opens an email to Tolvik; say which company, and which bank.'),
    cancelLabel: 'Not now',
    confirmLabel: 'Ask Tolvik',
    // The action sheet does not close by itself on confirming.
    onConfirm(close) {
      close();
      window.open(mailtoLink(SUPPORT_EMAIL, 'Please add a bank', 'Company:\nBank:\n\n'));
    },
  });
}
