/** What the network service refuses is never told as done, and leaves what this Mac holds as it was. */
import { expect, test } from 'vitest';
import { sql } from '#core/store/db';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import type { SeenRequest } from '#sandbox/frame/traffic';
import { ABILITIES } from '#shared/abilities';
import { NETWORK_DOMAIN } from '#shared/addresses';
import { record } from '#shared/values';
import { sampleFile } from '#testing/fixtures/sample-files';
import { describeCall, soundCalls } from '#testing/junk/calls';
import { outcomeOf, refusalIn, targetsOf } from '#testing/junk/faults';
import { preciousRows } from '#testing/junk/precious-rows';
import { startWholeWorld } from '#testing/junk/world';
import { OF_THIS_MAC, READS } from '#testing/operation-rights';
import { operationTables } from './operations';

/**
 * Derived from what `startWholeWorld` resolves to, so the helpers below follow any change in what
 * it returns.
 */
type World = Awaited<ReturnType<typeof startWholeWorld>>;

/**
 * The same words stand at the top and under `error`, so a caller that reads either place finds
 * them.
 */
const REFUSAL = { message: 'Not today.', error: { message: 'Not today.', innererror: { code: 2999 } } };

/** What the app sends by itself, whatever the person does meanwhile. */
const BY_ITSELF = /entries|heads|badges|access-events|statement-cert|vault|counterparties|ai\/pass/;

/** They end this Mac's own access, which needs nobody's leave. */
const DONE_HERE = ['bankLogout', 'bankDisconnectConnection', 'paymentKeyRemove'];

/**
 * It serves twice: to pick the requests that get refused, and to see whether a call reached the
 * service at all. `BY_ITSELF` has no anchors, so a match anywhere in the path excludes the
 * request.
 */
const isWrite = ({ method, host, path }: SeenRequest) =>
  method !== 'GET' && host === NETWORK_DOMAIN && !BY_ITSELF.test(path);

const tables = operationTables();
/**
 * For a name with a dot, the part before it is looked up: `a.b` is left out when `a` is in `READS`
 * or `OF_THIS_MAC`.
 */
const isAsked = (name: string) =>
  !/^session/.test(name) && ![...READS, ...OF_THIS_MAC].includes(name.split('.')[0] ?? '');
const targets = tables.flatMap(targetsOf).filter(({ name }) => isAsked(name));

/** The arguments with which these reach the service, where those that their parameters' names suggest do not. */
async function furtherCalls({ core, soundEach }: World): Promise<Record<string, unknown[]>> {
  // Where several sound worlds give the same key, the last one wins. `bill` is then put back to
  // that of the first.
  const { bridge, clock, mcId, sandbox } = core;
  const { bill, line, box, place, supplier, orderDraft } = Object.assign({}, ...soundEach, {
    bill: soundEach[0]?.bill,
  });
  const [asked] = await bridge.approvalsList(mcId);
  const { provisioning } = sandbox.network;
  const engineer = provisioning.of(DEMO_COMPANIES.aurelia.uid, DEMO_PEOPLE.engineer.uid);
  // The line and the order in the next step both carry 600_000, so the order's estimate agrees
  // with that of its one line.
  const dear = { ...orderDraft, lines: [{ ...orderDraft.lines[0], price_minor: 60_000, est_minor: 600_000 }] };
  const order = engineer.add('prov.order', {
    ...dear,
    state: 'draft',
    est_minor: 600_000,
    made: engineer.stamp(),
  }).qzid;
  // The order was added as a draft. The engineer submits it, so that `provApprove` below has a
  // submitted order to decide on.
  engineer.step(order, 'submit');
  const approved = engineer.add('prov.order', { ...orderDraft, state: 'approved' }).qzid;
  const quote = engineer.add('prov.quote', { for: { order }, state: 'received', amount_minor: 1 }).qzid;
  const count = engineer.add('prov.count', { location: place, lines: [] }).qzid;
  // This comes after all that the engineer adds at the service and before the order is read,
  // because `provApprove` has to name the fingerprint of the order as it is seen here.
  await clock.run(bridge.syncLogNow(null));
  const seen = (await clock.run(bridge.provOrder(mcId, order)))?.answer.fingerprint;
  const draft = record(await bridge.provSaveDraft(mcId, null, orderDraft)).qzid;
  // An identifier of the right shape for which nothing is created here. Three of the calls below
  // share it.
  const recordId = `qz:rec:${'a'.repeat(64)}`;
  const done = { on: '2026-06-01', hours: null, actual_minor: 0, parts_used: [], notes: 'New belt', photos: [] };
  // Keyed by the operation's name. The values are the arguments after the sender, and they replace
  // the calls that `soundCalls` would make.
  return {
    billAddFiles: [mcId, [await sampleFile({ number: 'KM-2' })]],
    billAct: [mcId, bill, 'decide', { decision: 'approve' }],
    billPay: [mcId, bill, { method: 'outside' }],
    toPayDecide: [mcId, bill, 'deny', 'Not ours'],
    toPayPay: [mcId, bill, { method: 'outside' }],
    toPayAsk: [mcId, bill, { via: 'ask' }, 'What is it for?'],
    toPayLink: [mcId, bill, null],
    approvalDecide: [mcId, asked?.paymentRecordId, 'answer', 'Diesel for the crossing'],
    payreqCreate: [mcId, { amount: '12', currency: 'EUR' }],
    payreqCancel: [mcId, bill],
    payreqCompanyQr: [mcId, true],
    payreqSetLimit: [mcId, '100', 'EUR'],
    cashBankLine: [mcId, box, mcId, soundEach[0]?.transferId, 'top_up'],
    cashcallCancel: [mcId, recordId, 'Not needed'],
    budget2Comment: [mcId, 2026, line, 'Dearer than last year'],
    budget2Changes: [mcId, 2026, 'Less of it'],
    department: [mcId, DEMO_PEOPLE.chef.uid, 'galley', false],
    reserve: [mcId, { target_annual_minor: 1_200_000 }],
    provSubmit: [mcId, draft],
    provApprove: [mcId, order, { seen, reason: 'For the crossing' }],
    provMarkSent: [mcId, approved, { how: 'phone' }],
    provQuoteChoose: [mcId, quote],
    provCountApprove: [mcId, count],
    p3AskQuotes: [mcId, recordId, { suppliers: [supplier], note: 'By Friday' }],
    p3MarkDone: [mcId, recordId, done],
    verificationsCall: ['aml', mcId, { name: 'Ann Smith' }],
    bankAccessDecline: ['grant'],
    stepUpSubmit: ['123456'],
  };
}

test('what the service refuses is told as refused, and changes nothing here', async () => {
  const world = await startWholeWorld();
  const { core, soundEach } = world;
  // This has to run before `isRefusing` is ever set, since it writes to the service itself and
  // those writes must succeed.
  const further = await furtherCalls(world);
  let isRefusing = false;
  const isRefused = (request: SeenRequest) => isRefusing && isWrite(request);
  // The failure is set up once, without limit. The predicate reads `isRefusing` at each request,
  // so switching the flag is enough to start and stop the refusals.
  core.sandbox.failNext(isRefused, { status: 422, body: REFUSAL, times: Number.POSITIVE_INFINITY });

  const reached = new Set<string>();
  const wrong: string[] = [];
  for (const { name, handler, parameters } of targets) {
    // An operation listed in `further` is called once with those arguments. The others get each
    // call that `soundCalls` makes from their parameters.
    for (const args of further[name] ? [further[name]] : soundCalls(parameters, soundEach)) {
      // A refresh meanwhile brings back what the service grants.
      sql('UPDATE account_access SET abilities = ?').run(JSON.stringify(ABILITIES.map(({ id }) => id)));
      // Both are taken before the call: the rows to compare with afterwards, and the last write,
      // by which a new one is recognised.
      const [before, last] = [preciousRows(), core.sandbox.requests(isWrite).at(-1)];
      isRefusing = true;
      const outcome = await outcomeOf(core, handler, args);
      isRefusing = false;
      // The requests are compared by identity. If the last write is still the same object, or
      // there is still none, the call sent nothing that could be refused and proves nothing.
      if (core.sandbox.requests(isWrite).at(-1) === last) continue;
      reached.add(name);
      // Words of refusal are not enough: an answer with `ok: true` beside them still counts as
      // told as done. An outcome without a `value` has no `ok`, so there the words decide.
      const isTold = refusalIn(outcome) !== '' && record('value' in outcome && outcome.value).ok !== true;
      if (!isTold && !DONE_HERE.includes(name)) wrong.push(`${describeCall(name, args)} is told as done`);
      // This holds for the names in `DONE_HERE` too, which are excused just from telling of the
      // refusal.
      if (preciousRows() !== before) wrong.push(`${describeCall(name, args)} changes something`);
    }
  }
  expect(wrong).toEqual([]);
  // Arguments in `further` that no longer reach the service would let their operation pass
  // untested, so their names are reported here.
  expect(Object.keys(further).filter((name) => !reached.has(name))).toEqual([]);
});
