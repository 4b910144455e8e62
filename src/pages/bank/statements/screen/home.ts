/*
 * Draws the opening screen of Statements: a tile for each kind of document, at most one offer of a
 * document that is due, and the latest issued documents at the side. It works from the facts and
 * the issued list that the desk already holds, so the screen is returned at once. One part comes
 * later: the count of payments without a document is read in the background and fills a host
 * element that starts empty. Each way onward goes through the desk, which starts a document or
 * opens another tab.
 */
import { iconTile } from '#pages/kit/avatar';
import { banner } from '#pages/kit/banner';
import { button } from '#pages/kit/button';
import { card, tile } from '#pages/kit/card';
import { el, fill } from '#pages/kit/el';
import { grid, row, section, stack, withAside } from '#pages/kit/layout';
import { eyebrow, muted, strong, toned } from '#pages/kit/text';
import { localDay } from '#shared/days';
import { counted } from '#shared/written-money';
import { DOCUMENT_KINDS, DOCUMENTS, type DocumentKind } from '../documents';
import { countUndocumented } from '../reads';
import type { Desk } from '../records';
import { issuedCard } from './issued';
import { type Offer, readyNow } from './model';

const ISSUED_ROWS = 6;

export function homeScreen(desk: Desk): HTMLElement {
  const { banks, mayIssue } = desk.facts;
  // The days of all banks in one list, so a date can occur once for each bank that had movements
  // on it.
  const days = banks.flatMap((bank) => bank.days);
  // An offer needs the issued list, because without it nobody can tell whether the document was
  // already made. An empty list is truthy and still allows an offer; a list that could not be read
  // does not.
  const offer = mayIssue && desk.issued && readyNow(days, desk.issued, localDay());
  const gaps = el('div', { class: 'st-gaps' });
  // Not awaited, so that the screen does not wait for the count.
  void fillGaps(desk, gaps);
  const tiles = section(
    { title: 'What do you need?', subtitle: 'Pick one — Tolvik asks only what that document needs' },
    grid(
      { min: 260, gap: 3 },
      DOCUMENT_KINDS.map((kind) => documentTile(desk, kind)),
    ),
    muted(
      'Payslips and payment confirmations are issued where they happen — in Payroll and in Payments — and appear in the Issued list too.',
    ),
  );
  return withAside(
    [
      offer && offerCard(desk, offer),
      !mayIssue &&
        banner({
          text: 'Your role in this company reads its statements but does not issue them — the Issued list is on the right.',
        }),
      days.length === 0 &&
        banner({
          title: 'No bank history on this Mac yet',
          text: 'Open Banking and sign in to bring the history in. An account certificate or card can be issued without it.',
          actions: button('Open Banking', { onClick: () => desk.openTab('bank') }),
        }),
      tiles,
    ],
    [issuedCard(desk, ISSUED_ROWS), gaps],
  );
}

/**
 * Passes the period along with the kind, so the document starts with the days that the offer
 * named. A tile passes the kind alone and leaves the period to be settled afterwards.
 */
function offerCard(desk: Desk, { kind, period, title, text, action }: Offer): HTMLElement {
  return card(
    { class: 'st-offer' },
    row(
      { gap: 3, align: 'start' },
      iconTile(DOCUMENTS[kind].icon, { tone: 'accent', size: 40 }),
      stack(
        {},
        stack({ gap: 1 }, eyebrow('Ready now'), el('h3', {}, title), muted(text)),
        button(action, { kind: 'primary', onClick: () => desk.start(kind, period) }),
      ),
    ),
  );
}

function documentTile(desk: Desk, kind: DocumentKind): HTMLElement {
  const { title, what, who, out, icon } = DOCUMENTS[kind];
  const element = tile(
    { onClick: () => desk.start(kind) },
    el('span', { class: 'st-title' }, iconTile(icon, { tone: 'accent' }), strong(title)),
    el('span', { class: 'st-words' }, el('span', {}, what), muted(who)),
    el('span', { class: 'st-tile-out' }, out),
  );
  element.classList.add('st-tile');
  // Replaces the tile's full text for screen readers, which would otherwise read the audience and
  // the output line as well.
  element.ariaLabel = `${title}: ${what}`;
  element.disabled = !desk.facts.mayIssue;
  return element;
}

async function fillGaps(desk: Desk, host: HTMLElement): Promise<void> {
  const count = await countUndocumented(desk.facts.banks.map(({ mc }) => mc.id));
  // A count of zero leaves the host empty, so no card appears.
  if (!count) return;
  fill(
    host,
    card(
      {},
      stack(
        { gap: 1 },
        eyebrow(toned('warn', 'Before you issue')),
        strong(`${counted(count, 'payment')} ${count === 1 ? 'has' : 'have'} no document yet.`),
        muted(`${count === 1 ? 'It still appears' : 'They still appear'} on statements, just without a document mark.`),
      ),
      button('Review in Documents', { onClick: () => desk.openTab('reconcile') }),
    ),
  );
}
