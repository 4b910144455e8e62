/** The documents that were issued: their list, and the card of one. */

import { Check, Copy } from 'lucide';
import type { IssuedDocument } from '#core/archive/statements';
import { orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { button, linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { copyAndSay } from '#pages/kit/copy-button';
import { type Content, el } from '#pages/kit/el';
import { fileNameOf } from '#pages/kit/format';
import { keyValues } from '#pages/kit/key-values';
import { page, pageHeader, row, stack } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { emptyState } from '#pages/kit/states';
import { muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { SERVICE_NAME } from '#shared/addresses';
import { localDay } from '#shared/days';
import { joinPresent } from '#shared/text';
import { counted } from '#shared/written-money';
import { backLink, checkRow } from '../parts';
import type { Desk } from '../records';
import { dayWords } from '../words';
import { issuedByline, issuedTitle, noFileWords, sealedFacts } from './model';

const NOTHING_ISSUED =
  'Nothing issued from this Mac yet. Each document you issue appears here, with its file and its check link.';

/**
 * Tells three cases apart: a list that could not be read offers another try, an empty list says
 * so, and a filled one shows its first rows. Merging the first two would claim that nothing was
 * issued when that is unknown.
 */
export function issuedCard(desk: Desk, limit: number): HTMLElement {
  const { issued } = desk;
  const look = { title: 'Issued', class: 'st-issued', flush: true };
  if (!issued) {
    const actions = button('Try again', { onClick: desk.home });
    return card(look, emptyState({ text: 'The issued documents could not be read.', actions, compact: true }));
  }
  if (issued.length === 0) return card(look, emptyState({ text: NOTHING_ISSUED, compact: true }));
  // The count covers the whole list, not just the rows shown. With a limit of 6, six documents
  // give no link, while seven give six rows and "See all 7".
  return card(
    {
      ...look,
      actions: muted(counted(issued.length, 'document')),
      footer: issued.length > limit && linkButton(`See all ${issued.length}`, () => showIssuedList(desk, issued)),
    },
    list(issued.slice(0, limit).map((record) => issuedRow(desk, record, 'under'))),
  );
}

/**
 * The record is named to the bridge by company and hash, not by its path. A refusal becomes a
 * toast and leaves the page as it is.
 */
export function revealButtons({ facts }: Desk, hash: string): HTMLElement {
  const reveal = async (how: 'open' | 'show') => {
    const answer = await orRefusal(bridge.statementsReveal(facts.companyId, hash, how));
    if (!answer.ok) toast(answer.error || 'Could not open it', { tone: 'error' });
  };
  return row(
    {},
    button('Open', { kind: 'primary', onClick: () => reveal('open') }),
    button('Show in Finder', { onClick: () => reveal('show') }),
  );
}

export function copyLinkButton(link: string): HTMLElement {
  const onClick = () => copyAndSay(link, 'The check link is copied', 'Could not copy the link');
  return button('Copy the check link', { icon: Copy, onClick });
}

/** In the narrow card the status stands under the words, so that the title keeps its room. */
function issuedRow(desk: Desk, record: IssuedDocument, statusAt: 'under' | 'end'): HTMLElement {
  // Matches the one hash that the desk marks as fresh; that row is also shown as selected.
  const isFresh = record.hash === desk.freshHash;
  // "New" wins over the network label, yet the check icon still follows onNetwork. A fresh record
  // that is on the network therefore reads "New" with a check, and a record that is neither gets
  // no chip.
  const status =
    (isFresh || record.onNetwork) &&
    chip(isFresh ? 'New' : `On ${SERVICE_NAME}`, isFresh ? 'accent' : 'ok', {
      icon: record.onNetwork ? Check : undefined,
    });
  const byline = issuedByline(record, localDay());
  // The chip goes to one place only: inside the subtitle for "under", at the end of the row for
  // "end".
  return listRow({
    title: issuedTitle(record),
    subtitle: statusAt === 'under' ? el('span', { class: 'st-byline' }, byline, status) : byline,
    end: statusAt === 'end' && status,
    selected: isFresh,
    onOpen: () => showIssuedDocument(desk, record),
  });
}

/**
 * The shared frame of the list and of the single document. Both lead back to the home screen, so a
 * document opened from the full list does not return to that list.
 */
function showIssuedPage(desk: Desk, ...blocks: Content[]): void {
  desk.show(
    'Issued',
    page({ narrow: true }, stack({ gap: 4 }, backLink('Statements', desk.home), ...blocks)),
    desk.home,
  );
}

/**
 * Takes the list as an argument because desk.issued can be null; the caller has already ruled that
 * out. The full list is wide enough for the status at the end of each row.
 */
function showIssuedList(desk: Desk, issued: readonly IssuedDocument[]): void {
  const title = `Issued · ${counted(issued.length, 'document')}`;
  showIssuedPage(desk, card({ title, flush: true }, list(issued.map((record) => issuedRow(desk, record, 'end')))));
}

/**
 * Draws from the record that the row was given, without reading it again, so the page shows the
 * state at the time the list was read. The copy button is left out when the record has no check
 * link.
 */
function showIssuedDocument(desk: Desk, record: IssuedDocument): void {
  const { issuedBy, issuedAt, verifyUrl } = record;
  showIssuedPage(
    desk,
    pageHeader({
      eyebrow: 'Issued document',
      title: issuedTitle(record),
      subtitle: joinPresent([issuedBy && `Issued by ${issuedBy}`, dayWords(issuedAt)]),
    }),
    card({ title: 'What it says — sealed in its signature' }, keyValues(sealedFacts(record))),
    card({ title: 'Trust' }, signatureRow(record), networkRow(record), verifyUrl && copyLinkButton(verifyUrl)),
    card({ title: 'The file' }, fileLines(desk, record)),
  );
}

/**
 * Goes by the signed flag stored with the record; the signature itself is not computed here.
 */
function signatureRow({ signed }: IssuedDocument): HTMLElement {
  if (!signed)
    return checkRow('warn', 'Not signed', 'This copy was made without the signing key, so it has no check link.');
  return checkRow(
    'done',
    'Signed for Tolvik Ltd',
    'Anyone can check it with the QR or the link — a changed figure fails the check.',
  );
}

function networkRow({ onNetwork }: IssuedDocument): HTMLElement {
  if (onNetwork) {
    return checkRow(
      'done',
      `Its record is on ${SERVICE_NAME}`,
      `Kept with the company on ${SERVICE_NAME} — your team and the owner see it was issued.`,
    );
  }
  return checkRow(
    'todo',
    `Its record goes to ${SERVICE_NAME} with the company`,
    `Sent to ${SERVICE_NAME} at the next sync from the Mac that issued it.`,
  );
}

/**
 * The order of the cases matters: without a saved path there is no name to show, so that is
 * settled first. A file that has gone is named but gets no buttons, as there is nothing to open.
 * The full path appears only as the tooltip of the name.
 */
function fileLines(desk: Desk, record: IssuedDocument): Content {
  const { savedTo, fileThere, hash } = record;
  if (!savedTo) return muted(noFileWords(record));
  const name = fileNameOf(savedTo, savedTo);
  if (!fileThere) return muted(`It was saved as ${name} — it is no longer there.`);
  return [el('div', { class: 'st-path', title: savedTo }, name), revealButtons(desk, hash)];
}
