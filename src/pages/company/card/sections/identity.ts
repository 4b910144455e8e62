/** Who the company or the person is, and how they are reached. */
import { linkButton } from '#pages/kit/button';
import { copyAndSay } from '#pages/kit/copy-button';
import { dayWord } from '#pages/kit/format';
import { section } from '#pages/kit/layout';
import { mono } from '#pages/kit/text';
import { isPersonalCard } from '#shared/company/card/paths';
import { labelled, valueRow } from '../../parts';
import type { CardContext } from '../context';
import { fieldLine } from '../lines';

/**
 * Shared by the date of birth and the incorporation date. `as const` keeps `input` as the literal
 * “date”; as a plain string it would not fit the options' type.
 */
const A_DAY = { input: 'date', show: dayWord } as const;

export function identity(context: CardContext): HTMLElement {
  const { card, uid } = context.view;
  // The value and its reason come from the screen's own kind row, which outlives the paints; only
  // the label around them is made anew.
  const kind = labelled('Kind', context.kind.value, context.kind.why);
  // Both cards use the same path for the name, with a different hint. A person gets birth and
  // nationality, a company its legal name, number and incorporation date.
  const lines = isPersonalCard(card)
    ? [
        fieldLine(context, 'identity.display_name', { hint: 'As on your ID — every screen and the drawer show it.' }),
        fieldLine(context, 'identity.date_of_birth', A_DAY),
        fieldLine(context, 'identity.nationality', { input: 'country' }),
        kind,
      ]
    : [
        fieldLine(context, 'identity.display_name', { hint: 'The name every screen and the drawer show.' }),
        fieldLine(context, 'identity.legal_name'),
        kind,
        fieldLine(context, 'identity.registration_number'),
        fieldLine(context, 'identity.incorporation_date', A_DAY),
      ];
  // The currency has a line only when the card has one, and can't be changed here. The UID line is
  // likewise left out when there is none.
  return section(
    { title: 'Identity' },
    lines,
    card.identity.currency && fieldLine(context, 'identity.currency', { label: 'Currency', readOnly: true }),
    uid && uidLine(uid),
  );
}

function uidLine(uid: string): HTMLElement {
  const copy = linkButton('Copy', () => copyAndSay(uid, 'Tolvik UID copied', 'Could not copy'));
  return labelled('Tolvik UID', valueRow(mono(uid), copy));
}

/**
 * A website is asked of companies only.
 */
export function contact(context: CardContext): HTMLElement {
  return section(
    { title: 'Contact' },
    fieldLine(context, 'contact.billing_email', { input: 'email' }),
    fieldLine(context, 'contact.phone', { input: 'tel' }),
    !isPersonalCard(context.view.card) && fieldLine(context, 'contact.website', { input: 'url' }),
  );
}
