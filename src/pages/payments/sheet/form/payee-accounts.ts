/** The question which account a payee has, where the document names another than the one that is known here. */
import type { PayeeAccount } from '#core/payments/payee-accounts';
import { banner } from '#pages/kit/banner';
import { radioGroup } from '#pages/kit/choice';
import { stack } from '#pages/kit/layout';
import { groupIban } from '#shared/iban';

const HINTS: Record<PayeeAccount['from'], string> = {
  document: 'The document names this one now',
  known: 'Known here from a saved payee, an earlier payment, an earlier reading or another copy',
};

/**
 * Only the label is grouped for reading; the option's value is the IBAN just as `accounts` holds
 * it. `chosen` therefore has to come in the same spelling to match an option, which is why the
 * form passes its field through `compactIban` first. The choice is reported through `onChange`
 * alone, and nothing is stored here.
 */
export function accountQuestion(
  accounts: readonly PayeeAccount[],
  chosen: string,
  onChange: (iban: string) => void,
): HTMLElement {
  const choices = accounts.map(({ iban, from }) => ({ value: iban, label: groupIban(iban), hint: HINTS[from] }));
  return stack(
    { gap: 2 },
    banner({
      tone: 'warn',
      title: 'This payee is known by another account',
      text: 'Someone may have changed it to be paid in their place. If you are not sure, call the payee before you choose.',
    }),
    radioGroup(choices, { label: 'Account to pay', value: chosen, cards: true, onChange }),
  );
}
