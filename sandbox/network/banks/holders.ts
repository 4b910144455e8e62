/** Whose bank account is this? The check for one company, and the search among all of a person's. */
import { SUPPORT_EMAIL } from '#shared/addresses';
import { isConnectionUid } from '#shared/connection-uid';
import { isOneSupplier, namesSupplier } from '#shared/supplier-names';
import { isOneOf, type JsonRecord, text, texts } from '#shared/values';
import type { BankConnection, Company } from '../directory';
import type { Network } from '../network';
import { refuse, requiredText } from '../refusals';

/**
 * The decision drives the code: 'accept' stores the connection and its claims, 'accept' and
 * 'review' keep a company in the search, and 'refuse' and 'unknown' drop it. The standing of an
 * accepted finding becomes the connection's ownership.
 */
const FINDINGS = {
  match: { verdict: 'match', decision: 'accept', standing: 'match', assurance: 'name', basis: ['name'] },
  forced: { verdict: 'mismatch', decision: 'accept', standing: 'forced', assurance: 'forced', basis: ['admin'] },
  noEvidence: { verdict: 'unknown', decision: 'unknown', standing: 'unknown', reasons: ['no_evidence'] },
  longerName: { verdict: 'unknown', decision: 'review', standing: 'review', code: 2290, reasons: ['partial_name'] },
  otherName: { verdict: 'mismatch', decision: 'refuse', standing: 'mismatch', code: 2280, reasons: ['name'] },
  otherCompany: {
    verdict: 'mismatch',
    decision: 'refuse',
    standing: 'mismatch',
    code: 2281,
    reasons: ['other_company'],
  },
} as const;

type Finding = (typeof FINDINGS)[keyof typeof FINDINGS];

/** Where an IBAN was first accepted. */
interface Claim {
  companyUid: string;
  connectionUid: string;
}

function requireEvidence(body: JsonRecord): void {
  requiredText(body, 'bank_kind');
  if (!isOneOf(body.source, ['portal', 'revolut', 'wise'])) refuse(422, null, 'The source is not known.');
}

function findConnection({ bankConnections }: Company, uid: string): BankConnection | undefined {
  return bankConnections.find(({ connection_uid }) => connection_uid === uid);
}

/** To play the maker's word on a bank, set `ownership` on the company's entry in `bankConnections`. */
export function bankHolderRoutes(network: Network) {
  // By IBAN, so each account has one claim at a time and a later one replaces it.
  const claims = network.keep('network.ibanClaims', () => new Map<string, Claim>());
  const support = { email: SUPPORT_EMAIL };
  network.features.add('bank_ownership').add('entity_matching');
  network.meParts.push({ top: () => ({ support }) });

  // In the order in which the IBANs were sent. Those that nobody has claimed are left out.
  const claimsOn = (evidence: JsonRecord) => texts(evidence.ibans).flatMap((iban) => claims.get(iban) ?? []);

  // A claim outweighs the name: an IBAN accepted for one company is refused for another, even if
  // the holder's name fits that one perfectly. Without such a claim only the name decides, from
  // the strict comparison to the looser one.
  function compare(company: Company, evidence: JsonRecord): Finding {
    if (claimsOn(evidence).some(({ companyUid }) => companyUid !== company.uid)) return FINDINGS.otherCompany;
    // Trimmed first, so a name of nothing but spaces is no evidence instead of a mismatch.
    const holder = text(evidence.holder_name).trim();
    if (!holder) return FINDINGS.noEvidence;
    const name = company.legalName ?? company.name;
    // This has to come before the looser test below, which would turn a full match into a mere
    // review.
    if (isOneSupplier(holder, name, { byLegalForm: true })) return FINDINGS.match;
    return namesSupplier(holder, name) ? FINDINGS.longerName : FINDINGS.otherName;
  }

  // Adds the connection or brings an existing one up to date. Only 'disconnected' goes back to
  // 'active'; any other status stays, and so does the bank kind already held.
  function accept(company: Company, connectionUid: string, evidence: JsonRecord, ownership: string): void {
    const known = findConnection(company, connectionUid);
    const added = { connection_uid: connectionUid, bank_kind: text(evidence.bank_kind), is_legacy_alias: false };
    if (known?.status === 'disconnected') known.status = 'active';
    if (known) known.ownership = ownership;
    else company.bankConnections.push({ ...added, status: 'active', ownership });
    // After a comparison these IBANs are either free or the company's own, so this only points
    // them to the present connection. A forced connection skips the comparison, and its IBANs move
    // here even from another company.
    for (const iban of texts(evidence.ibans)) claims.set(iban, { companyUid: company.uid, connectionUid });
  }

  network.companyRoute('POST', 'connections/:conn/check', 'bank.hold', ({ company, body, param }) => {
    requireEvidence(body);
    const connectionUid = param('conn');
    if (!isConnectionUid(connectionUid)) refuse(422, 2282, 'This is not a connection uid.');
    // A forced ownership survives later checks: it skips the comparison, and accepting it writes
    // 'forced' back.
    const isForced = findConnection(company, connectionUid)?.ownership === 'forced';
    const finding = isForced ? FINDINGS.forced : compare(company, body);
    // Any other decision is only reported. It leaves connections and claims as they were.
    if (finding.decision === 'accept') accept(company, connectionUid, body, finding.standing);
    return { ...finding, company: { name: company.name, legal_name: company.name, registration_number: null } };
  });

  network.companyRoute('POST', 'connections/:conn/disconnect', 'bank.hold', ({ company, param }) => {
    const connection = findConnection(company, param('conn')) ?? refuse(404, null, 'No such bank connection.');
    // The entry, its ownership and its claims stay, so a later accepted check can make it active
    // again.
    connection.status = 'disconnected';
    return connection;
  });

  network.personRoute('POST', 'banks/identify', (call) => {
    const { body } = call;
    requireEvidence(body);
    // The first claimed IBAN among those sent decides which connection is reported as known, for
    // all companies alike.
    const knownUid = claimsOn(body)[0]?.connectionUid;
    // Each company is judged by the same comparison as in the check, but nothing is stored. When
    // an IBAN is claimed by one company, all the others come out as 'refuse' and are filtered
    // away.
    const companies = network
      .grantsOf(call)
      .map(({ company, can }) => ({
        ...compare(company, body),
        uid: company.uid,
        name: company.name,
        can_hold: can('bank.hold'),
        connection_uid: knownUid ?? body.connection_uid,
        connection_known: knownUid !== undefined,
        preselect: company.uid === body.company_uid,
      }))
      .filter(({ decision }) => decision === 'accept' || decision === 'review');
    const matches = companies.filter(({ decision }) => decision === 'accept');
    // Only when the request names a company that is not among the matches is a switch offered, and
    // then to the first match. Asked from B with matches A and C, it offers A with choices 2; if B
    // matches too, it offers none.
    const [other] = body.company_uid && !matches.some(({ preselect }) => preselect) ? matches : [];
    const unmatched = body.holder_name ? 'none' : 'unknown';
    // The first that applies wins: a full match, then a candidate for review, then 'none' if a
    // holder name was sent and 'unknown' if not.
    return {
      status: (matches.length > 0 && 'found') || (companies.length > 0 && 'review') || unmatched,
      companies,
      holder: { name: body.holder_name, registration_number: body.registration_number },
      switch_company: other && {
        ...other,
        company_uid: other.uid,
        from_company_uid: body.company_uid,
        choices: matches.length,
      },
      support,
      identified_at: network.nowIso(),
    };
  });

  return { claims };
}
