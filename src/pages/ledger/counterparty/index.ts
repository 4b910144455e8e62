/** Learns who an open drawer's counterparty is, and fetches and publishes the payment's documents, step by step. */

import type { DocumentLinkDto } from '#core/documents/links/lists';
import type { Counterparty } from '#core/ledger/counterparties/records';
import { drawerDocsRefresh, isSignedIn } from '#pages/bank/state';
import { bridge } from '#pages/kit/bridge';
import { toast } from '#pages/kit/toast';
import { SERVICE_NAME } from '#shared/addresses';
import type { StoredTransaction } from '#shared/bank-records';
import { plural } from '#shared/text';
import { txnKey } from '#shared/txn-key';
import { refreshComplianceMap } from '../documentation';
import { isCardRow } from '../facts/panes';
import { appendCounterpartyIdentity, appendPairRows, type IdentityView, paintProgress } from './identity';
import {
  confidenceWords,
  failure,
  fetchedProgress,
  firstSteps,
  hasPartyDetail,
  type Progress,
  pairProgress,
  resolvedProgress,
  type Step,
  type StepKey,
  shortUid,
} from './steps';

interface OpenDrawer {
  facts: HTMLElement;
  grid: HTMLElement;
  drawer: HTMLElement;
  txn: StoredTransaction;
  managedId: number;
  transferId: string;
}

/**
 * The one object that all steps of a drawer share and change. The steps list is replaced by mark,
 * the counterparty by showCounterparty, and later steps read what earlier ones left there.
 */
interface Flow extends OpenDrawer, IdentityView {
  steps: Step[];
  counterparty: Counterparty | null;
}

const HOSTING_FAILURE_LENGTH = 70;
const HOSTING_ERROR_LENGTH = 60;

/** The rows whose documents the bank was asked for. Each request spends the bank's budget, so a row asks once. */
const bankDocsFetched = new Set<string>();

/**
 * Sets one step and repaints the whole row. The list is read at the moment of the call, so the
 * profile step can run beside the others without undoing their marks. A progress without a note
 * clears the old note.
 */
function mark(flow: Flow, key: StepKey, { state, note }: Progress): void {
  flow.steps = flow.steps.map((step) => (step.key === key ? { ...step, state, note } : step));
  paintProgress(flow.facts, flow.steps);
}

/**
 * Stores the counterparty and redraws its lines. The action handed over is what "Re-infer" and
 * "Try again" run: a forced inference whose result goes back onto the profile step.
 */
function showCounterparty(flow: Flow, counterparty: Counterparty | null): void {
  flow.counterparty = counterparty;
  appendCounterpartyIdentity(flow, counterparty, async () => mark(flow, 'profile', await infer(flow, true)));
}

/**
 * Asks for a profile and answers how the step ended; the caller marks it. It needs a counterparty,
 * because the request goes by its UID. The note tells two failures apart: "inference failed" when
 * the call was rejected, "could not infer" when an answer came without a profile.
 */
async function infer(flow: Flow, forced: boolean): Promise<Progress> {
  if (!flow.counterparty) return { state: 'skip', note: 'follows the UID' };
  mark(flow, 'profile', { state: 'active', note: 'inferring — registry, documents, web…' });
  let note = 'could not infer';
  const answer = await bridge.counterpartyEnrich(flow.managedId, flow.counterparty.tolvikUid, forced).catch(() => {
    note = 'inference failed';
    return null;
  });
  const profile = answer?.enrichment;
  // Has to be set before the redraw, which reads it to choose between "inferring now" and "none
  // found".
  flow.hasFailed = !profile;
  // After a failed call the counterparty already known is kept, so its UID stays on the screen.
  showCounterparty(flow, answer ?? flow.counterparty);
  return profile ? { state: 'done', note: confidenceWords(profile) } : { state: 'fail', note };
}

async function uidStep(flow: Flow): Promise<Progress> {
  const { counterparty, txn, signedIn } = flow;
  if (counterparty) return { state: 'done', note: shortUid(counterparty.tolvikUid) };
  // A card row may be resolved without party detail. Any other row is skipped until the bank's
  // detail is there.
  if (!isCardRow(txn) && !hasPartyDetail(txn)) {
    return { state: 'skip', note: signedIn ? 'needs the bank detail' : 'connect to the bank, then expand again' };
  }
  mark(flow, 'uid', { state: 'active', note: 'resolving on the network…' });
  const answer = await bridge.counterpartyResolveRow(flow.managedId, flow.transferId);
  // Puts the counterparty into the flow before this step ends, so that the profile step, which
  // starts next, finds it.
  if (answer.state === 'assigned') showCounterparty(flow, answer.counterparty);
  return resolvedProgress(answer);
}

/**
 * A profile that is already stored is used as it is; only a missing one leads to a request, and
 * that one is not forced.
 */
async function profileStep(flow: Flow): Promise<Progress> {
  const profile = flow.counterparty?.enrichment;
  return profile ? { state: 'done', note: confidenceWords(profile) } : infer(flow, false);
}

async function refreshDocuments({ drawer }: Flow): Promise<void> {
  await drawerDocsRefresh.get(drawer)?.();
}

async function docsStep(flow: Flow): Promise<Progress> {
  const { managedId, transferId } = flow;
  const key = txnKey(managedId, transferId);
  if (!flow.signedIn) return { state: 'skip', note: 'connect to fetch the bank copy' };
  if (bankDocsFetched.has(key)) return { state: 'done', note: 'checked this session' };
  // Noted before the request goes out, so the same row opened again meanwhile does not ask twice.
  // A rejected call or a failed result takes the key out again, which lets a later opening retry.
  // The sign-in test stands above, so a signed-out visit does not use up the row's one request.
  bankDocsFetched.add(key);
  mark(flow, 'docs', { state: 'active', note: 'fetching from the bank…' });
  const answer = await bridge.bankFetchTransferDocuments(managedId, transferId).catch((error: unknown) => {
    bankDocsFetched.delete(key);
    throw error;
  });
  const progress = fetchedProgress(answer);
  if (progress.state === 'fail') bankDocsFetched.delete(key);
  if (answer.linked > 0 || answer.parsed > 0) {
    const several = `${plural(answer.linked, 'bank document')} linked to this transfer`;
    toast(answer.attachments === 1 ? `Bank document linked: ${answer.names[0]}` : several);
    await refreshComplianceMap(managedId);
    await refreshDocuments(flow);
  }
  return progress;
}

/**
 * Catches its own errors, so the step shows this fixed sentence and not the text of the error.
 * Without a pair no lines are added, and only the step's note says so.
 */
async function pairStep({ managedId, transferId, facts }: Flow): Promise<Progress> {
  try {
    const pair = await bridge.internalTransferFor(managedId, transferId);
    if (pair) appendPairRows(facts, pair);
    return pairProgress(pair);
  } catch {
    return { state: 'fail', note: 'could not read the pair' };
  }
}

async function activeLinks({ managedId, transferId }: Flow): Promise<DocumentLinkDto[]> {
  const links = await bridge.docLinksForTransfer(managedId, transferId);
  return links.filter(({ status }) => status === 'active');
}

function isUnpublished({ doc }: DocumentLinkDto): boolean {
  return doc.hostStatus !== 'uploaded';
}

/** The address of what is published is kept from those who may not see it. */
function publishedWords(links: readonly DocumentLinkDto[]): string {
  // One document without an address is enough for the plain word. Two documents that both have one
  // give "2 documents · QR ready".
  if (links.some(({ doc }) => !doc.capabilityUrl)) return 'published';
  return links.length > 1 ? `${links.length} documents · QR ready` : 'QR ready';
}

/**
 * Reads the links itself, so documents that the bank step has just linked are included. No links
 * at all is a skip, not a failure. The waiting documents are published one after another, and the
 * links are then read again to see which are still not uploaded.
 */
async function hostedStep(flow: Flow): Promise<Progress> {
  const links = await activeLinks(flow);
  const waiting = links.filter(isUnpublished);
  if (links.length === 0) return { state: 'skip', note: 'no document yet' };
  if (waiting.length === 0) return { state: 'done', note: publishedWords(links) };
  mark(flow, 'hosted', { state: 'active', note: `publishing ${waiting.length} on ${SERVICE_NAME}…` });
  // A failure is kept on its document, and is read from there below.
  for (const { invoiceId } of waiting) await bridge.docPublishNow(invoiceId).catch(() => undefined);
  const left = (await activeLinks(flow)).filter(isUnpublished);
  if (left.length === 0) {
    await refreshDocuments(flow);
    return { state: 'done', note: 'QR ready' };
  }
  const error = left.find(({ doc }) => doc.hostError)?.doc.hostError?.slice(0, HOSTING_ERROR_LENGTH);
  return { state: 'fail', note: error ? `not published — ${error}; retrying` : 'not published yet — retrying' };
}

const STEP_RUNS = { uid: uidStep, profile: profileStep, docs: docsStep, pair: pairStep, hosted: hostedStep };

/** Runs a step that is waiting its turn, unless the drawer has left the page or was painted anew. */
async function runStep(flow: Flow, key: keyof typeof STEP_RUNS, failureLength?: number): Promise<void> {
  // Only a pending step runs, so one that was marked as skipped or done beforehand is left alone.
  // The grid is tested when the step's turn comes, since the drawer may have gone during an
  // earlier wait.
  const isDue = flow.steps.some((step) => step.key === key && step.state === 'pending');
  if (!isDue || !flow.grid.isConnected) return;
  // The step functions are async, so anything thrown inside them arrives here as a rejection and
  // is turned into a progress.
  mark(flow, key, await STEP_RUNS[key](flow).catch((error: unknown) => failure(error, failureLength)));
}

async function hostAgain(flow: Flow): Promise<void> {
  if (flow.steps.some(({ key, state }) => key === 'hosted' && state === 'active')) return;
  // Back to pending, because runStep passes over a step in any other state.
  mark(flow, 'hosted', { state: 'pending' });
  await runStep(flow, 'hosted', HOSTING_FAILURE_LENGTH);
}

/** Never fails: whatever goes wrong is shown on its step. Answers what to run when the payment's documents change. */
export async function runEnrichmentFlow(open: OpenDrawer): Promise<() => Promise<void>> {
  // Both reads run side by side, and either may fail without stopping the flow: no counterparty
  // leaves the UID step to resolve one, and no status counts as reading not set up.
  const [counterparty, reading] = await Promise.all([
    bridge.counterpartyFor(open.managedId, open.transferId).catch(() => null),
    bridge.claudeStatus(open.managedId).catch(() => null),
  ]);
  const signedIn = isSignedIn(open.managedId);
  const steps = firstSteps(open.txn, signedIn);
  const readingSetUp = reading?.configured ?? false;
  const flow: Flow = { ...open, signedIn, readingSetUp, hasFailed: false, steps, counterparty };
  showCounterparty(flow, counterparty);
  paintProgress(flow.facts, steps);
  await runStep(flow, 'uid');
  // The inference is slow, and nothing after it needs it.
  void runStep(flow, 'profile');
  // Fetching comes before publishing, so a bank document that is linked here can be published in
  // the same run.
  await runStep(flow, 'docs');
  await runStep(flow, 'pair');
  await runStep(flow, 'hosted', HOSTING_FAILURE_LENGTH);
  return () => hostAgain(flow);
}
