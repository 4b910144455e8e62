/** Whose card it is, and how it stands with the network service. */
import { avatar } from '#pages/kit/avatar';
import { bridge } from '#pages/kit/bridge';
import { button, linkButton } from '#pages/kit/button';
import { wordsChip } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { row, stack } from '#pages/kit/layout';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { eyebrow, muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { SERVICE_NAME } from '#shared/addresses';
import { isPersonalCard } from '#shared/company/card/paths';
import type { CardContext } from './context';
import { cardTitle, headWords, syncWords, verifiedWords } from './words';

/**
 * The logo image needs both a company card and a stored logo. Without them an avatar is drawn from
 * the name, square for a company and not for a person. The logo buttons need the 'live' mode and
 * the right to edit as well.
 */
export function head(context: CardContext): HTMLElement {
  const { card, logo, mode, can } = context.view;
  const { name, monogram, legalName } = headWords(card);
  const isCompany = !isPersonalCard(card);
  return el(
    'div',
    { class: 'cc-head' },
    isCompany && logo
      ? el('img', { class: 'cc-logo', src: logo, alt: 'Logo' })
      : avatar(name, { size: 56, square: isCompany, letters: monogram }),
    stack(
      { gap: 1 },
      el('div', {}, eyebrow(cardTitle(card)), el('h2', {}, name), legalName && muted(legalName)),
      row({ wrap: true }, stateLine(context)),
    ),
    isCompany && mode === 'live' && can.edit && row({ gap: 1 }, logoActions(context)),
  );
}

/**
 * A neutral state is plain muted text, and a state of another tone is a chip. Refresh is left out
 * in the 'legacy' mode.
 */
function stateLine({ view, refresh }: CardContext): Content {
  const verified = verifiedWords(view.card);
  const sync = syncWords(view);
  const title = `Read the card from ${SERVICE_NAME} now`;
  return [
    verified && wordsChip(verified),
    sync.tone === 'neutral' ? el('span', { class: 'k-muted', title: sync.title }, sync.text) : wordsChip(sync),
    view.mode !== 'legacy' && linkButton('Refresh', refresh, { title, attributes: { 'data-key': 'refresh' } }),
  ];
}

/**
 * The view is the one of this drawing. Both actions end by handing the answered view to `show`,
 * which replaces it.
 */
function logoActions({ mcId, view, show }: CardContext): Content {
  const address = view.card.identity.logo_url;

  async function choose(): Promise<void> {
    const answer = await bridge.companyCardLogo(mcId);
    // Without an answer nothing is said and the card stays as drawn.
    if (!answer) return;
    toast(answer.words);
    show(answer.view);
  }

  async function remove(): Promise<void> {
    const message = 'Invoices and the company’s pages show its name instead.';
    // Nothing is sent until the question is confirmed.
    if (!(await confirmSheet({ title: 'Remove the logo?', message, confirmLabel: 'Remove', danger: true }))) return;
    const answer = await bridge.companyCardLogo(mcId, { remove: true });
    if (answer) show(answer.view);
  }

  // Either a logo or an address counts as having one, but Remove needs the address. A view with a
  // logo and no address offers 'Change logo…' alone.
  const label = view.logo || address ? 'Change logo…' : 'Add logo…';
  return [
    button(label, { size: 'small', onClick: choose, attributes: { 'data-key': 'logo' } }),
    address && button('Remove', { size: 'small', kind: 'quiet', title: 'Remove the logo', onClick: remove }),
  ];
}
