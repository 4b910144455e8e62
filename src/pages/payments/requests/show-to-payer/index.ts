/** The whole window given to a QR code that a payer scans from the screen. */
import { X } from 'lucide';
import { bridge } from '#pages/kit/bridge';
import { button, iconButton } from '#pages/kit/button';
import { el, fill } from '#pages/kit/el';
import { row, stack } from '#pages/kit/layout';
import { repeat, until } from '#pages/kit/lifetime';
import { openSheet } from '#pages/kit/sheets';
import { eyebrow, prose, strong } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import type { CompanyQr, Payreq } from '#shared/payment-requests/records';
import { clearQr, copyLinkButton, drawQr, qrCard } from '../parts';
import { isLive, isPaid, shortLink } from '../words';
import { cancelRequest, sendTo } from './actions';
import { companyDetails, requestDetails } from './details';

const LABEL = 'Show to the payer';
/**
 * Four seconds between readings while the request is live and the window is visible.
 */
const POLL_MS = 4000;

interface ShowContext {
  companyName?: string;
  /** Whether the person may make and cancel requests. */
  canRequest?: boolean;
}

/**
 * Follows what openScreen returns, so a part added there reaches followRequest without a second
 * declaration.
 */
type Screen = ReturnType<typeof openScreen>;

/** Settles when the screen closes. */
export function showToPayer(
  mcId: number,
  what: { payreq: Payreq } | { company: CompanyQr },
  context: ShowContext = {},
): Promise<void> {
  // The screen is built the same way for both kinds. A company's code is drawn once and left
  // alone, while a request is followed until the screen closes.
  const screen = openScreen(context.companyName ?? '');
  if ('payreq' in what) {
    followRequest(mcId, what.payreq, context, screen);
  } else {
    screen.showCodes(what.company.url, what.company.epc);
    fill(screen.details, companyDetails(what.company));
  }
  return new Promise((resolve) => until(screen.signal, resolve));
}

/**
 * Builds the layout once and returns the slots to be filled, so that later changes replace
 * contents without opening the sheet again.
 */
function openScreen(companyName: string) {
  const code = qrCard('large');
  const sepaCode = qrCard('small');
  const linkRow = row({ justify: 'center' });
  const details = stack({ gap: 6 });
  const actions = row({ wrap: true });
  const sepaRow = row(
    { gap: 4, class: 'pay-show-sepa' },
    sepaCode,
    prose(strong('No Tolvik? '), 'Scan the SEPA code with any European banking app — the reference finds the payment.'),
  );
  const close = iconButton(X, 'Close', { onClick: () => sheet.close() });
  const card = el(
    'div',
    { class: 'pay-show' },
    row({ justify: 'space-between' }, stack({ gap: 0 }, eyebrow(LABEL), strong(companyName)), close),
    el('div', { class: 'pay-show-body' }, stack({}, code, linkRow), stack({ gap: 6 }, details, sepaRow, actions)),
  );
  const sheet = openSheet({ card, label: LABEL, focus: close });
  // What the two cards show now. showCodes is called on each repaint, and this keeps an unchanged
  // code from being drawn again.
  const drawn: { link?: string | null; epc?: string | null } = {};

  /** `sign` stands in the card when there is no link. */
  function showCodes(link: string | null, epc: string | null, sign = '—'): void {
    // Without a link the row beneath is emptied too, so that no dead link can be copied. The null
    // is then remembered in `drawn`, so the same link coming back counts as new and is drawn again
    // over the sign.
    if (!link) {
      clearQr(code, sign);
      fill(linkRow);
    } else if (link !== drawn.link) {
      void drawQr(code, link, true);
      fill(linkRow, el('span', { class: 'k-muted', title: link }, shortLink(link)), copyLinkButton(link));
    }
    // Without an EPC text the whole SEPA row is hidden, its old code left inside. Forgetting that
    // text makes the next one draw afresh.
    sepaRow.hidden = !epc;
    if (epc && epc !== drawn.epc) void drawQr(sepaCode, epc, false);
    // Must come after both comparisons, which need the previous values.
    Object.assign(drawn, { link, epc });
  }

  return { signal: sheet.signal, details, actions, showCodes };
}

function followRequest(mcId: number, first: Payreq, context: ShowContext, screen: Screen): void {
  const { signal } = screen;
  // The request on screen now. show replaces it, also with another request after sendTo, and
  // refresh reads and compares against it.
  let request = first;
  let isFunding = first.purpose === 'funding';

  function show(next: Payreq | null): void {
    if (!next || signal.aborted) return;
    request = next;
    // Only an open request can be changed, and only with an explicit right: a missing `canRequest`
    // hides the buttons. Funding requests are left out because they are cancelled elsewhere.
    const canChange = next.state === 'open' && !isFunding && context.canRequest === true;
    // An invoice is paid by its own request alone, never by a like one.
    const canSend = canChange && !next.to && next.invoiceId === null;
    // The SEPA code goes as soon as the request is no longer live, so a payer is not led to pay a
    // closed one. The sign is seen only when there is no link: a tick for paid, a dash otherwise.
    screen.showCodes(next.url, isLive(next) ? next.epc : null, isPaid(next) ? '✓' : '—');
    fill(screen.details, requestDetails(mcId, next, context.companyName ?? '', isFunding));
    fill(
      screen.actions,
      canSend && button('Send to a Tolvik company…', { onClick: () => sendTo(mcId, next).then(show) }),
      canChange &&
        button('Cancel the request', { kind: 'caution', onClick: () => cancelRequest(mcId, next).then(show) }),
    );
  }

  async function refresh(): Promise<void> {
    // A failed reading is dropped silently and the screen keeps what it has; a later poll or
    // change notice tries again.
    const answer = await bridge.payreqGet(mcId, request.request).catch(() => null);
    if (!answer?.ok || signal.aborted) return;
    const next = answer.payreq;
    // The answer may be late: sendTo can have put another request on screen, or a newer revision
    // may already be shown. With revision 5 on screen, an answer with revision 4 is dropped.
    const isOvertaken = next.request !== request.request || next.rev < request.rev;
    // Painting what has not changed would take the focus away every few seconds.
    if (isOvertaken || JSON.stringify(next) === JSON.stringify(request)) return;
    // Compared before show overwrites `request`, so the toast comes once, on the change to paid,
    // and not for a request that was already paid when opened.
    if (next.state !== request.state && isPaid(next)) toast(next.payer ? `Paid by ${next.payer.name}` : 'Paid');
    show(next);
  }

  /** Not every service says what a request is for, but a funding request names the one that collects it. */
  async function learnPurpose(): Promise<void> {
    // A failed reading counts as not funding. The comparison uses `first`, the request the screen
    // was opened with. A match repaints, which takes the send and cancel buttons away and brings
    // the funding note.
    const read = await bridge.cashcalls(mcId, false).catch(() => null);
    isFunding = read?.calls.some((call) => call.request === first.request) ?? false;
    if (isFunding) show(request);
  }

  const isVisible = () => document.visibilityState === 'visible';
  // Polling rests while the window is hidden or the request is no longer live. Change notices and
  // the return to a visible window refresh without asking whether it is live, so a paid request
  // can still move on to settled.
  const poll = () => {
    if (isLive(request) && isVisible()) void refresh();
  };
  until(
    signal,
    bridge.onPayreqsChanged((changed) => changed === mcId && void refresh()),
  );
  // Passing the signal removes the listener when the screen closes.
  document.addEventListener('visibilitychange', () => isVisible() && void refresh(), { signal });
  repeat(signal, POLL_MS, poll);
  // Paints what is known before any call, so the code is there at once; the poll right after
  // brings a request that was read earlier up to date.
  show(first);
  if (!isFunding) void learnPurpose();
  poll();
}
