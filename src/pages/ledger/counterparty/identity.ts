/** Who a counterparty is on the network, drawn into its pane under the bank's own facts. */
import type { Counterparty } from '#core/ledger/counterparties/records';
import type { InternalTransfer } from '#core/ledger/internal-transfers/pairs';
import { type Action, linkButton } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { copyAndTell } from '#pages/kit/copy-button';
import { type Content, el, flag } from '#pages/kit/el';
import { keyValues } from '#pages/kit/key-values';
import { muted } from '#pages/kit/text';
import type { Tone } from '#pages/kit/tone';
import type { StoredTransaction } from '#shared/bank-records';
import { factsBlock, factsPane, type Line, partyPane, setPartyLines } from '../facts/lines';
import { isCardRow, partyPaneLabel } from '../facts/panes';
import { profileLines, withProvenance } from './profile';
import { hasNoParty, type Step, shortUid } from './steps';

export interface IdentityView {
  /** The facts column. It is not yet in the grid when the bank gave no facts at all. */
  facts: HTMLElement;
  grid: HTMLElement;
  txn: StoredTransaction;
  /**
   * Chooses the reason shown for a missing name or UID: signed in, the person is told to expand
   * the row; signed out, to connect first.
   */
  signedIn: boolean;
  readingSetUp: boolean;
  /** The AI was asked and gave no profile. */
  hasFailed: boolean;
}

const STEP_TONES: Record<Step['state'], Tone> = {
  pending: 'neutral',
  active: 'busy',
  done: 'ok',
  skip: 'neutral',
  fail: 'bad',
};

/**
 * Draws the row of step chips afresh each time. The old row is removed first, so repeated calls
 * leave a single one. Without a party pane, or without a list in it to stand before, nothing is
 * drawn.
 */
export function paintProgress(facts: HTMLElement, steps: readonly Step[]): void {
  const pane = partyPane(facts);
  // Skipped and failed steps count as settled too: done, skip, fail gives true, while a single
  // pending step gives false.
  const settled = steps.every(({ state }) => state !== 'active' && state !== 'pending');
  const chips = steps.map(({ state, label, note }) => {
    const step = chip([label, note && el('span', { class: 'cp-note' }, note)], STEP_TONES[state], {
      dot: true,
      title: note ?? label,
    });
    step.dataset.state = state;
    return step;
  });
  pane?.querySelector('.cp-progress')?.remove();
  pane?.querySelector('dl')?.before(el('div', { class: 'cp-progress', 'data-settled': flag(settled) }, chips));
}

/**
 * Makes the pane when the bank's facts brought none. It joins the existing panes if there are
 * some, otherwise it gets a block of its own. A name line saying why the name is missing is set at
 * once, and the caller may replace it with a real name.
 */
function addPartyPane({ facts, grid, txn, signedIn }: IdentityView): void {
  const pane = factsPane(partyPaneLabel(txn), keyValues([]));
  const panes = facts.querySelector('.drawer-panes');
  if (panes) panes.append(pane);
  else facts.append(factsBlock(pane));
  // A "solo" grid does not hold the facts column yet, so this is where it enters the page. The
  // class has to be tested before the next line removes it.
  if (grid.classList.contains('solo')) grid.prepend(facts);
  grid.classList.remove('solo');
  const why = signedIn
    ? '— not provided by the bank; expand loads the detail'
    : '— connect to the bank to load the counterparty and its documents';
  setPartyLines(facts, 'name', [['Name', muted(why)]]);
}

/**
 * The order of the tests matters: a row that can have no party is settled first, then card rows,
 * which need no bank detail. Only for the rest does being signed in change the answer.
 */
function whyNoUid({ txn, signedIn }: IdentityView): string {
  if (hasNoParty(txn)) return '— not applicable (bank fee, own transfer, FX or cash)';
  if (isCardRow(txn)) return '— assigned on the next network pass';
  return signedIn
    ? '— needs the counterparty (expand once, then the next network pass)'
    : '— follows the counterparty (connect to the bank, then expand this row once)';
}

function uidLine({ tolvikUid: uid, kind }: Counterparty): Line {
  const title = `Tolvik UID ${uid} — click to copy`;
  // The chip shows the short form, but a click copies the whole UID.
  const copy = chip(`◈ ${shortUid(uid)}`, 'accent', { title, onClick: () => copyAndTell('Tolvik UID', uid) });
  return [
    'Tolvik UID',
    [copy, muted(kind === 'merchant' ? ' · merchant · network directory' : ' · network directory')],
  ];
}

/**
 * Reading that is not set up comes before a failure, so "Try again" is offered only where reading
 * is set up and an inference has already come back empty. Before that the line says that the
 * inference is running.
 */
function whyNoProfile({ readingSetUp, hasFailed }: IdentityView, reinfer: Action): Content {
  if (!readingSetUp) return muted('— AI profile · reading is set up by Tolvik — ask Tolvik to switch it on');
  if (!hasFailed) return muted('— AI profile · inferring now (registry, documents, bank data, web)…');
  const title = 'Asks the AI once more';
  return [muted('— AI profile · none found '), linkButton('Try again', reinfer, { title, busyLabel: 'Inferring…' })];
}

function identityLines(view: IdentityView, counterparty: Counterparty | null, reinfer: Action): Line[] {
  if (!counterparty) {
    return [
      ['Tolvik UID', muted(whyNoUid(view))],
      ['Profile', muted(hasNoParty(view.txn) ? '— not applicable' : '— follows the UID')],
    ];
  }
  const { enrichment } = counterparty;
  if (enrichment) return [uidLine(counterparty), ...profileLines(counterparty, enrichment, reinfer)];
  return [uidLine(counterparty), ['Profile', whyNoProfile(view, reinfer)]];
}

/**
 * Called again whenever the counterparty or its profile changes, so it must work both on a bare
 * drawer and on one it has already filled. The pane is added first because the lines set below
 * belong in it.
 */
export function appendCounterpartyIdentity(
  view: IdentityView,
  counterparty: Counterparty | null,
  reinfer: Action,
): void {
  const { facts } = view;
  if (!partyPane(facts)) addPartyPane(view);
  const profile = counterparty?.enrichment;
  // An empty legal name also falls back to the counterparty's own name. When both are missing, the
  // name line stays as it was.
  const bestName = profile?.legalName || counterparty?.name;
  if (bestName && facts.querySelector('[data-lines="name"]')) {
    setPartyLines(facts, 'name', [['Name', withProvenance(bestName, profile?.verified?.legalName)]]);
  }
  setPartyLines(facts, 'identity', identityLines(view, counterparty, reinfer));
}

/**
 * Words one side of a pair. For a payer with kind "pending" and no company name it gives "paid to
 * another of our companies · matched by their account number".
 */
function pairSentence({ kind, side, otherCompany, matchedBy }: InternalTransfer): string {
  const verb = side === 'payer' ? 'paid to' : 'received from';
  if (kind === 'external') return `${verb} a Tolvik account outside this app`;
  if (kind === 'pending') {
    return `${verb} ${otherCompany || 'another of our companies'} · matched by their account number`;
  }
  const how = matchedBy === 'bank-transfer-id' ? "the bank's transfer id" : matchedBy;
  return `${verb} ${otherCompany || 'another Tolvik company'} · matched by ${how}`;
}

const INVOICE_ON = {
  both: 'shared with both sides',
  here: 'linked to this payment',
  there: 'linked on the other side',
};

/**
 * Lines that do not apply are left in the list as null or false. A move between a company's own
 * banks returns early, since it has no issued invoice to speak of.
 */
function pairLines(pair: InternalTransfer): Line[] {
  const { kind, side, otherCompany, reference, documentOn } = pair;
  if (kind === 'own-bank') {
    const other = otherCompany || 'another bank of this company';
    return [
      ['Own transfer', side === 'payer' ? `moved to ${other}` : `moved from ${other}`],
      reference ? ['Reference', reference] : null,
    ];
  }
  const waiting = `— not downloaded yet. Refresh ${otherCompany || 'that account'} and the two rows pair by themselves.`;
  // An external account is outside this app, so its line makes no promise that the invoice will
  // attach to both rows.
  const toCome = kind === 'external' ? '' : '; it will attach to both rows automatically';
  return [
    ['Tolvik to Tolvik', pairSentence(pair)],
    kind === 'pending' && ['Other side', muted(waiting)],
    reference ? ['Invoice reference', reference] : null,
    ['Issued invoice', documentOn ? INVOICE_ON[documentOn] : muted(`— not in the app yet${toCome}`)],
  ];
}

export function appendPairRows(facts: HTMLElement, pair: InternalTransfer): void {
  setPartyLines(facts, 'pair', pairLines(pair));
}
