/** The card as people see it: the confirmed one, or one made of local facts, with the queued changes on top. */
import { denyReason, mayStillRead } from '#core/identity/access';
import { companyBanks, companyNameOf, primaryOf } from '#core/store/companies';
import { indexBy } from '#shared/collections';
import { opPaths } from '#shared/company/card/changes';
import { isPersonalCard } from '#shared/company/card/paths';
import { cardOf, readDocument } from '#shared/company/card/reading';
import {
  type CardConflict,
  type CardDocument,
  type CardView,
  type CompanyCard,
  LOCAL_REF,
} from '#shared/company/card/records';
import type { DatedPaper } from '#shared/company/renewed-papers';
import { accountProfile } from '../../account-profile';
import { listCompanyDocuments } from '../../papers/documents';
import { givenName } from '../../papers/files';
import { getCompanyProfile } from '../../profile/facts';
import { kybOf } from '../../verifications/checks';
import { logoData } from './logo';
import { editOps, edits, refusals, withQueuedOps } from './queue';
import { accessOf, cardMode, confirmedCard, conflictsOf, rowOf, uidForAccount } from './rows';

const KIND_SOURCES = { set: 'app', network: 'web', inferred: 'inferred' };

/**
 * Null when there has been no check at all, which differs from a check without a state: that gives
 * an object whose status is null. Only `approved` is renamed; other states pass through as they
 * are.
 */
function localVerification(primary: number): CompanyCard['verification'] | null {
  const check = kybOf(primary);
  if (!check) return null;
  const status = check.state === 'approved' ? 'verified' : (check.state ?? null);
  return { status, source: 'didit', verified_at: check.decided_at ?? null };
}

/**
 * Built from facts on this Mac and passed through `cardOf`, so that it has the same shape as a
 * card from the service. Its documents stay empty because `withLocalPapers` adds them later, after
 * the check on who may see them.
 */
export function localCard(primary: number): CompanyCard {
  const profile = getCompanyProfile(primary);
  const { entityType: kind, source } = accountProfile(primary);
  const { vatNumber: vat_number, taxCountry: country } = profile;
  // Either fact is enough for a registration: a country without a VAT number still gives one
  // entry, marked as primary. With neither, the list is empty.
  const registrations = vat_number || country ? [{ ref: 'local-primary', country, vat_number, is_primary: true }] : [];
  const connections = companyBanks(primary).map(({ connection_uid, bank_kind, label }) => ({
    connection_uid,
    bank_kind,
    label,
  }));
  return cardOf({
    uid: uidForAccount(primary),
    variant: kind,
    identity: {
      display_name: companyNameOf(primary),
      legal_name: profile.legalName,
      registration_number: profile.registrationNumber,
      incorporation_date: profile.incorporationDate,
      kind,
      kind_source: source && KIND_SOURCES[source],
    },
    contact: { billing_email: profile.billingEmail, phone: profile.phone, website: profile.website },
    addresses: { registered: profile.registeredAddress },
    tax: { vat_number, tax_country: country, registrations },
    bank: { connections },
    documents: [],
    verification: localVerification(primary),
  });
}

/** Without the documents that only this Mac holds. */
export function shownCard(primary: number): CompanyCard {
  const uid = uidForAccount(primary);
  if (!uid || cardMode(primary) === 'legacy') return localCard(primary);
  // Before the first read there is no confirmed card, so the queued changes are laid on the local
  // facts. That way a person sees their own change at once in both modes.
  return withQueuedOps(uid, confirmedCard(uid) ?? localCard(primary));
}

/**
 * The prefix on the ref and the `local` flag tell these papers from those on the card. A paper
 * without a file keeps its entry, with `has_file` false.
 */
function localDocuments(primary: number): CardDocument[] {
  return listCompanyDocuments(primary).map((document) =>
    readDocument({
      ref: LOCAL_REF + document.externalRef,
      doc_type: document.docType,
      name: document.name,
      document_number: document.documentNumber,
      issue_date: document.issueDate,
      expiry_date: document.expiryDate,
      filename: document.filePath && givenName(document.filePath),
      sha256: document.fileHash,
      has_file: Boolean(document.filePath),
      external_url: document.hostedUrl,
      source: 'local',
      local: true,
    }),
  );
}

/** In lower case. */
export function hashesOf(documents: readonly CardDocument[]): Set<string> {
  // Documents without a hash drop out here, so a set smaller than the list is normal.
  return new Set(documents.flatMap(({ sha256 }) => sha256?.toLowerCase() ?? []));
}

/** Others get the card as the log brings it to their own computer. A Mac that colleagues share holds more. */
export function seesBankAndPapers(primary: number): boolean {
  return mayStillRead(primary, 'docs.read') || mayStillRead(primary, 'people.admin');
}

/** The card's, and those that only this Mac holds. */
function withLocalPapers(primary: number, card: CompanyCard | null): CardDocument[] {
  const onCard = card?.documents ?? [];
  const known = hashesOf(onCard);
  // The hash decides whether two papers are the same, whatever their names: `AB12` on the card
  // hides `ab12` from this Mac. A paper without a hash cannot be compared, so it stays in the
  // list.
  const onlyHere = localDocuments(primary).filter(({ sha256 }) => !sha256 || !known.has(sha256.toLowerCase()));
  return [...onCard, ...onlyHere];
}

/**
 * Narrows the card in two steps, and the order matters: whoever fails the member check gets the
 * uid and the display name alone, before the wider card is considered.
 */
function displayedCard(primary: number): CompanyCard {
  const card = shownCard(primary);
  const { display_name } = card.identity;
  // A colleague's own account, say, with their home address.
  if (!mayStillRead(primary, 'member')) return cardOf({ uid: card.uid, identity: { display_name } });
  // Local papers are left out as well, since adding them would show what emptying the documents is
  // meant to hide.
  if (!seesBankAndPapers(primary)) return { ...card, bank: null, documents: [] };
  return { ...card, documents: withLocalPapers(primary, card) };
}

/** The company's papers, with the days that people have typed on its card, for whoever may see them. */
export function datedPapers(primary: number): DatedPaper[] {
  if (!seesBankAndPapers(primary)) return [];
  const uid = cardMode(primary) === 'legacy' ? null : uidForAccount(primary);
  const card = uid && confirmedCard(uid);
  // Without a confirmed card, the papers of this Mac are the whole list.
  const papers = withLocalPapers(primary, card ? withQueuedOps(uid, card) : null);
  // Papers without a hash share the key `undefined`. That does no harm, because the lookup below
  // is skipped for a paper that has no hash.
  const copies = indexBy(localDocuments(primary), ({ sha256 }) => sha256?.toLowerCase());
  return papers.map((paper) => {
    // One that went to the card before it could be read has its days only here.
    const dated = paper.expiry_date || !paper.sha256 ? paper : (copies.get(paper.sha256.toLowerCase()) ?? paper);
    // The local copy is consulted only when the card's paper has no expiry date. It then gives the
    // expiry date, and fills in the number and the issue date where the card has none. If the card
    // has an expiry date, `dated` is the paper itself and nothing is filled in.
    return {
      name: paper.name,
      docType: paper.doc_type,
      documentNumber: paper.document_number ?? dated.document_number,
      issueDate: paper.issue_date ?? dated.issue_date,
      expiryDate: dated.expiry_date,
    };
  });
}

function displayedConflicts(primary: number, uid: string): CardConflict[] {
  if (!mayStillRead(primary, 'member')) return [];
  const seesAll = seesBankAndPapers(primary);
  // Conflicts quote both values, so they follow the same limits as the card: `bank` or
  // `documents.x` is hidden from those who may not see that part, while `tax.vat_number` stays.
  return conflictsOf(uid).filter(({ path }) => seesAll || !/^(bank|documents)\b/.test(path));
}

/**
 * Everything is looked up by the primary, so each bank of a company gives the same view. The
 * rights only narrow what is returned; nothing is read from the service here.
 */
export function cardView(mcId: number): CardView {
  const primary = primaryOf(mcId);
  const uid = uidForAccount(primary);
  const mode = cardMode(primary);
  const card = displayedCard(primary);
  const row = uid ? rowOf(uid) : null;
  // In legacy mode the shown card leaves queued changes out, so they are not counted as pending
  // either.
  const queued = uid && mode !== 'legacy' ? edits(uid) : [];
  // A null reason means that the action is allowed, which is how `can` is worked out below.
  const editWhy = denyReason(primary, 'people.admin');
  const docsWhy = denyReason(primary, 'docs.add');
  return {
    managedClientId: primary,
    uid,
    card,
    mode,
    pending: queued.length,
    pendingPaths: opPaths(editOps(queued).ops),
    conflicts: uid ? displayedConflicts(primary, uid) : [],
    refusal: (uid && refusals().get(uid)) || null,
    can: { edit: editWhy === null, editWhy, docs: docsWhy === null, docsWhy },
    fetchedAt: row?.fetched_at ?? null,
    full: seesBankAndPapers(primary) && (mode !== 'live' || row?.full === 1),
    logo: logoData(card.identity.logo_url, primary),
    access: uid && isPersonalCard(card) ? accessOf(uid) : null,
  };
}
