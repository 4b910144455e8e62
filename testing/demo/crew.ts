/*
 * Fills Aurelia's crew records with certificates through the same bridge calls that a page makes.
 * People are linked first, then the papers in the table below are saved, with the captain's
 * medical read from a generated PDF instead. Last, two papers come in from the deckhand's phone,
 * and one of them is rejected. Dates are counted from the local day, so the mix of valid, expiring
 * and expired papers stays the same whenever it runs.
 */
import { linkCrewPeople } from '#core/payroll/crew/invitations';
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import { certificatePdf } from '#sandbox/model/samples/certificate';
import { CERT_TYPE_CODES, type CertType } from '#shared/crew';
import { addDays, addMonths, localDay, SECOND_MS } from '#shared/days';
import type { Visit } from './visit';

/** By type: who issued it, and the days that it has left. */
type Papers = Partial<Record<CertType, [issuer: string, daysLeft: number | null]>>;

const SCHOOL = 'Riviera Maritime School';
const CLINIC = 'Harbour Clinic, Valletta';
const { captain, crew: stewardess, chef, engineer, deckhand } = DEMO_PEOPLE;

/**
 * Keyed by full name, which must equal the name in the payroll list. A negative figure has already
 * expired, and null never expires. The captain has no medical here, because his comes from the
 * scan.
 */
const HELD: Record<string, Papers> = {
  [captain.name]: {
    stcw_basic: [SCHOOL, 940],
    passport: ['United Kingdom', 1530],
    seamans_book: ['United Kingdom', null],
    coc: ['United Kingdom', 610],
    visa: ['United States', 1210],
  },
  [stewardess.name]: { stcw_basic: [SCHOOL, 480], medical: [CLINIC, 24], passport: ['Spain', 1340] },
  [chef.name]: { stcw_basic: [SCHOOL, 75], medical: [CLINIC, 390], passport: ['France', 820] },
  [engineer.name]: { stcw_basic: [SCHOOL, 1100], medical: [CLINIC, 205], coc: ['Poland', 730] },
  [deckhand.name]: { stcw_basic: [SCHOOL, 1400], medical: [CLINIC, -12], passport: ['Croatia', 655] },
};

/**
 * Works back from the expiry: a medical with 24 days left was issued 24 months before that day,
 * other papers 60 months before. Without an expiry, the 60 months count back from today.
 */
function datesOf(type: string, daysLeft: number | null) {
  const expiresOn = daysLeft === null ? null : addDays(localDay(), daysLeft);
  return { issuedOn: addMonths(expiresOn ?? localDay(), type === 'medical' ? -24 : -60), expiresOn };
}

async function fileHeldPapers({ bridge, host, file }: Visit, mcId: number): Promise<void> {
  for (const { id: employeeId, fullName } of await bridge.payrollEmployeesList(mcId)) {
    for (const type of CERT_TYPE_CODES) {
      // An employee or a type that the table lacks gives no issuer, and is skipped.
      const [issuer, daysLeft = null] = HELD[fullName]?.[type] ?? [];
      if (!issuer) continue;
      // Derived from the employee and the type, so it is the same for the same ids: employee 2 and
      // the type at index 3 give 410,377 + 105,626 + 23,757 = 539,760.
      const number = String(410_377 + employeeId * 52_813 + CERT_TYPE_CODES.indexOf(type) * 7919);
      await bridge.crewCertificateSave(mcId, { employeeId, type, number, issuer, ...datesOf(type, daysLeft) });
    }
    if (fullName !== captain.name) continue;
    // Issued ten months ago and valid for 24, it has about 14 months left.
    const issued_on = addMonths(localDay(), -10);
    const medical = await certificatePdf({ holder: fullName, issued_on, expires_on: addMonths(issued_on, 24) });
    // The file must be waiting as the host's answer before the scan asks for one.
    host.answers.openFiles.push([file('Medical.pdf', medical)]);
    const scan = await bridge.crewCertificateScan(mcId);
    if (!scan || scan.error) throw new Error(`The captain's medical was not read: ${scan?.error}`);
    // The fields read from the paper are spread last, so they win over anything of the same name
    // in the scan.
    await bridge.crewCertificateSave(mcId, { employeeId, ...scan, ...scan.fields });
  }
}

/** The deckhand's new medical still waits; the visa that he sent was turned down. */
async function takePapersFromPhone({ bridge, sandbox, clock }: Visit, mcId: number): Promise<void> {
  const send = (type: CertType, number: string, issuer: string, daysLeft: number) => {
    const { issuedOn: issued_on, expiresOn: expires_on } = datesOf(type, daysLeft);
    const fields = { type, number, issuer, issued_on, expires_on };
    return sandbox.network.crewPhone.sendCertificate(DEMO_COMPANIES.aurelia.uid, deckhand, fields);
  };
  // 727 days is just short of 24 months, so this medical was issued only a few days ago.
  send('medical', 'ENG1-517930', CLINIC, 727);
  // It expired forty days ago. The value returned is kept to find this record among the crew's
  // certificates once it has arrived.
  const visa = send('visa', 'N4471902', 'United States', -40);
  // The sync and the two seconds on the clock let the papers come in; the overview read next would
  // otherwise lack the visa, and the search below would throw.
  await bridge.syncLogNow(null);
  await clock.advance(2 * SECOND_MS);
  const { profiles } = await bridge.crewOverview(mcId);
  const arrived = profiles.flatMap(({ certificates }) => certificates).find(({ recordId }) => recordId === visa);
  if (!arrived?.id) throw new Error('The certificates from the phone did not arrive.');
  await bridge.crewCertificateDecide(mcId, arrived.id, 'rejected');
}

/** Aurelia's crew with certificates in every state. All but the newest of them are on the phone app. */
export async function fileCrewCertificates(visit: Visit): Promise<void> {
  const mcId = visit.mcIdOf('aurelia');
  await linkCrewPeople(mcId);
  await fileHeldPapers(visit, mcId);
  await takePapersFromPhone(visit, mcId);
}
