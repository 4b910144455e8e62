/** The company's own payment requests on the board, and one of them in the aside. */
import { orRefusal } from '#pages/kit/answers';
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { button, linkButton } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { row, stack } from '#pages/kit/layout';
import { strong } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { assuranceBadge, drawQr, ivyAmount, qrCard, requestProgress } from '#pages/payments/requests/parts';
import { openRequestSheet } from '#pages/payments/requests/sheet';
import { showToPayer } from '#pages/payments/requests/show-to-payer';
import { cancelRequest } from '#pages/payments/requests/show-to-payer/actions';
import { openDocument } from '#pages/payments/requests/show-to-payer/document';
import { isLive, minorMoney, payreqChip, payreqLanes, payreqSteps, payreqSub } from '#pages/payments/requests/words';
import { SERVICE_NAME } from '#shared/addresses';
import { uniqueBy } from '#shared/collections';
import type { Payreq } from '#shared/payment-requests/records';
import { dayWords } from '../words';
import { closeAside, hideAside, setMode, showInAside } from './aside';
import { payerLine, requestFacts, requestTitle } from './model';
import { asideHead, boardRow, factList, listing } from './parts';
import { type Screen, takeTurn } from './screen';

/**
 * Stops without a trace when the sheet gives no request or the screen has gone meanwhile. The mode
 * is set before the read because loadRequests returns at once in any other mode. The new request
 * is selected before the read too: otherwise loadRequests would keep an older selection or open
 * the first row of the first lane.
 */
export async function requestPayment(screen: Screen): Promise<void> {
  const request = await openRequestSheet(screen.mcId, { companyName: screen.label });
  if (!request || screen.signal.aborted) return;
  setMode(screen, 'incoming');
  screen.requests.selected = request.request;
  await loadRequests(screen);
  if (!screen.signal.aborted) await show(screen, request);
}

/**
 * Reads the list again once the payer's view is done, since the request may have moved on while it
 * was shown. The read checks for itself whether the screen is still there.
 */
async function show(screen: Screen, payreq: Payreq): Promise<void> {
  await showToPayer(screen.mcId, { payreq }, { companyName: screen.label, canRequest: screen.canRequest });
  await loadRequests(screen);
}

/**
 * With `more`, the next page is added to the rows; without it, the first page replaces them. The
 * rows and the selection stay as they were when the read fails, and only the error is painted.
 */
export async function loadRequests(screen: Screen, more = false): Promise<void> {
  if (screen.mode !== 'incoming' || screen.signal.aborted) return;
  const { mcId, requests } = screen;
  // An answer is used only while its number is the newest. If read 1 answers after read 2 has
  // started, 1 is no longer the current turn, so it returns below before it touches the rows, the
  // cursor or the loading mark.
  const isWanted = takeTurn(screen, 'list');
  screen.paintMain();
  const answer = await orRefusal(bridge.payreqsList(mcId, { state: 'all', cursor: more ? requests.cursor : null }));
  if (!isWanted()) return;
  requests.loading = false;
  if (!answer.ok) {
    requests.error = 'off' in answer ? 'QR pay is not on for this company yet.' : answer.error;
    return screen.paintMain();
  }
  requests.error = null;
  // A request can come on two pages when the list shifts between reads, so rows are kept once per
  // request id.
  requests.rows = more ? uniqueBy([...requests.rows, ...answer.payreqs], ({ request }) => request) : answer.payreqs;
  requests.cursor = answer.cursor;
  screen.reqCounts = answer.counts;
  // The fallback is taken from the lanes, not from the rows, so that it is the row that stands
  // first on the board. With no rows it is null, and select then hides the aside.
  select(screen, requests.selected ?? payreqLanes(requests.rows)[0]?.rows[0]?.request ?? null);
}

/**
 * The id is stored before the paint, because requestRow reads it to mark the open row. An id that
 * is not among the loaded rows hides the aside. A request that serializes just as it was last
 * drawn is left alone, so that a busy button in the aside is not replaced.
 */
function select(screen: Screen, id: string | null): void {
  screen.requests.selected = id;
  screen.paintMain();
  const request = screen.requests.rows.find((listed) => listed.request === id);
  if (!request) hideAside(screen);
  else if (JSON.stringify(request) !== screen.drawnRequest) paintRequest(screen, request);
}

export function requestList(screen: Screen): Content {
  return listing(screen.requests, {
    lanes: payreqLanes(screen.requests.rows),
    drawRow: (request) => requestRow(screen, request),
    load: (more) => loadRequests(screen, more),
    reading: `Reading the company’s requests from ${SERVICE_NAME}…`,
    failed: 'Incoming could not be read',
    empty: {
      title: 'No requests yet',
      text: 'Request payment makes a QR and a link for the payer. Each one shows here — waiting, with the payer, paid, settled in your bank.',
    },
  });
}

function requestRow(screen: Screen, request: Payreq): HTMLElement {
  const { request: id, amount, currency } = request;
  return boardRow({
    id,
    title: requestTitle(request),
    subtitle: payreqSub(request),
    amount: amount && currency ? minorMoney(amount, currency) : '—',
    chip: payreqChip(request),
    selected: id === screen.requests.selected,
    onOpen: () => select(screen, id),
  });
}

function paintRequest(screen: Screen, request: Payreq): void {
  const { amount, currency, due, docs } = request;
  // Only a live request keeps its link, so the aside of any other has no QR.
  const link = isLive(request) ? request.url : null;
  // The closing words, where there are any, take the place of the progress steps.
  const { closed } = payreqSteps(request);
  const documents = docs.map(({ sha256, name }) =>
    linkButton(`Open ${name ?? 'the bill'}`, () => openDocument(screen.mcId, sha256, name ?? 'The bill')),
  );
  showInAside(
    screen,
    asideHead(`Request · ${payreqChip(request).text.toLowerCase()}`, () => closeAside(screen)),
    link && qrButton(link, () => show(screen, request)),
    el(
      'div',
      { class: 'tp-body' },
      stack(
        { gap: 2 },
        stack({ gap: 0 }, ivyAmount(amount, currency), strong(payerLine(request))),
        row({ wrap: true }, assuranceBadge(request), due && chip(`Due ${dayWords(due)}`)),
      ),
      closed ? banner({ title: 'Closed', text: closed }) : requestProgress(request),
      requestActions(screen, request),
      factList(requestFacts(request)),
      stack({ gap: 1 }, documents),
    ),
  );
  // Must be the same serialization that select compares with; otherwise each read of the list
  // would draw the aside anew.
  screen.drawnRequest = JSON.stringify(request);
}

/**
 * The button is returned at once, and the QR is drawn into its card afterwards, as nothing waits
 * for the drawing.
 */
function qrButton(link: string, onClick: () => Promise<void>): HTMLElement {
  const code = qrCard('small');
  void drawQr(code, link, true);
  const attributes = { class: 'tp-qr', 'aria-label': 'Show the QR to the payer' };
  return button(code, { kind: 'quiet', title: 'Show to the payer', attributes, onClick });
}

function requestActions(screen: Screen, request: Payreq): HTMLElement {
  const { mcId, canRequest } = screen;
  const confirmation = request.paid?.confirmationDoc;
  const title = 'Payment confirmation';
  // A funding request is cancelled in the budget, which would go on counting on its money.
  const canCancel = canRequest && request.state === 'open' && request.purpose !== 'funding';
  // When cancelRequest does not confirm, nothing is said and nothing is read again. After a
  // cancellation the new read brings the changed state, and select redraws the aside with it.
  const cancel = async () => {
    if (!(await cancelRequest(mcId, request))) return;
    toast('Cancelled — the QR no longer works');
    await loadRequests(screen);
  };
  return el(
    'div',
    { class: 'tp-actions' },
    isLive(request) &&
      request.url &&
      button('Show to the payer', { kind: 'primary', size: 'large', onClick: () => show(screen, request) }),
    confirmation && button(title, { size: 'large', onClick: () => openDocument(mcId, confirmation, title) }),
    canCancel && button('Cancel the request', { kind: 'caution', onClick: cancel }),
  );
}
