/** What the demo's people do in the app, after `sandbox/demo/seed.ts` has filled the world around it. */
import { DEMO_COMPANIES, DEMO_PEOPLE, type DemoPersonName } from '#sandbox/demo/people';
import { setUpPaymentKey } from '../addon';
import { connectBanks } from './banks';
import { bookWithdrawals } from './cash-book';
import { raiseTheFloor } from './cash-floor';
import { chargeCharters } from './charters';
import { fileCrewCertificates } from './crew';
import { explainLines } from './notes';
import { filePapers } from './papers';
import { askTheOwner, beginToPayBill } from './payments';
import { runPayroll } from './payroll';
import { addRevolut } from './revolut';
import { recordStructure } from './structure';
import { setUpTax } from './tax';
import { fetchTrack, fileVesselPapers } from './vessel';
import type { Visit } from './visit';
import { prepareInWise, receiveInvoices, recordApproval, sendCrewReceipts } from './waiting';
import { addWise } from './wise';

/**
 * `prepare-process.ts` awaits a person's steps one after another and ignores what they return, so
 * a bare bridge call can be a step whatever it resolves to. A step that throws ends the
 * preparation with an error, so each can count on those before it having finished. The order
 * therefore matters: the banks are connected before `filePapers`, which throws when a paper that
 * names a transfer finds no payment in the stored ledger. A new step belongs after the ones whose
 * records it reads. A person without an entry here still signs in, but performs no steps.
 */
type Step = (visit: Visit) => Promise<unknown>;

/** One line for each feature's share, in order. The manager comes first; the others get that work through the log. */
export const STEPS: Partial<Record<DemoPersonName, Step[]>> = {
  manager: [
    setUpPaymentKey,
    (visit) => connectBanks(visit, ['aurelia', 'boreas', 'holding', 'management']),
    ({ bridge, mcIdOf }) =>
      bridge.ownFundsAdd(mcIdOf('holding'), { kind: 'owner', namePattern: DEMO_PEOPLE.owner.name }),
    ({ bridge, mcIdOf }) =>
      bridge.ownFundsAdd(mcIdOf('boreas'), { kind: 'owner', namePattern: DEMO_COMPANIES.holding.name }),
    setUpTax,
    addRevolut,
    addWise,
    filePapers,
    fileVesselPapers,
    fetchTrack,
    runPayroll,
    fileCrewCertificates,
    askTheOwner,
    beginToPayBill,
    bookWithdrawals,
    raiseTheFloor,
    chargeCharters,
    explainLines,
    recordStructure,
    receiveInvoices,
    sendCrewReceipts,
    recordApproval,
    prepareInWise,
  ],
  owner: [setUpPaymentKey, (visit) => connectBanks(visit, ['personal'])],
  operator: [setUpPaymentKey, (visit) => connectBanks(visit, ['aurelia'], { takeOver: true })],
};
