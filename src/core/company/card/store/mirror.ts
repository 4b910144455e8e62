/** Keeps the company profile, the bank records and the VAT profile in step with the card that is shown. */
import { canAct } from '#core/identity/access';
import type { FullAnswer } from '#core/network/client';
import { markKeyringDirtyLazy } from '#core/sharing/changed';
import { companyBanks, lite, primaryIdForUid } from '#core/store/companies';
import { transaction } from '#core/store/db';
import { update } from '#core/store/managed-clients';
import { reviseVatProfile } from '#core/vat/profile';
import { isPrintedOnInvoices } from '#core/vat/profile/derive';
import { SERVICE_NAME } from '#shared/addresses';
import { nowIso } from '#shared/clock';
import { opPaths } from '#shared/company/card/changes';
import { isLocked, PROFILE_COLUMNS, PROFILE_PATH, sameValue } from '#shared/company/card/paths';
import { normalizeCard } from '#shared/company/card/reading';
import type { CompanyCard } from '#shared/company/card/records';
import { localDay } from '#shared/days';
import type { ManagedClient } from '#shared/managed-client';
import { factsOf, getCompanyProfile, overwriteFacts } from '../../profile/facts';
import { gapFillOps, profileMirror, renamedLabel, vatProfileMirror } from '../model/mirroring';
import { pathsLeft, queueEdit, uidsWithEdits, withEachEdit, withQueuedOps } from './queue';
import { rest } from './resting';
import { broadcast, type CardCompany, confirmedCard, isOvertaken, rowOf, storeCard } from './rows';
import { hashesOf, shownCard } from './view';

/** The facts that every bank record repeats, with the profile's column for each. */
const BANK_FACTS = [
  ['legal_name', 'legal_name'],
  ['registration_number', 'registration_number'],
  ['vat_number', 'vat_number'],
  ['vat_country', 'tax_country'],
] as const;

function mirrorProfile(primary: number, card: CompanyCard): void {
  const values = profileMirror(card);
  const evidence = [`the company card on ${SERVICE_NAME}${card.rev === 0 ? '' : ` (rev ${card.rev})`}`];
  const changes = PROFILE_COLUMNS.flatMap((column) => {
    const value = values[column];
    const source = isLocked(card, PROFILE_PATH[column]) ? ('registry' as const) : ('operator' as const);
    return value === undefined ? [] : [{ column, value, origin: { source, at: nowIso(), evidence } }];
  });
  overwriteFacts(primary, changes);
}

/** Answers whether it was renamed: no two bank records may have the same label. */
export function relabel(bank: ManagedClient, label: string | null): boolean {
  if (!label || label === bank.label) return false;
  if (lite().some((other) => other.id !== bank.id && other.label.toLowerCase() === label.toLowerCase())) return false;
  update(bank.id, { label });
  return true;
}

function mirrorFacts(bank: ManagedClient, card: CompanyCard, before: CompanyCard | null): void {
  const values = profileMirror(card);
  // The tax packs set their home country on the bank records alone. A card that never named one does not take it away.
  if (!values.tax_country && !(before && profileMirror(before).tax_country)) delete values.tax_country;
  const differing = BANK_FACTS.filter(([field, column]) => column in values && !sameValue(bank[field], values[column]));
  if (differing.length === 0) return;
  update(bank.id, Object.fromEntries(differing.map(([field, column]) => [field, values[column] ?? ''])));
}

/** Writes only what differs, or the sync passes would never rest. Labels follow the name only when `before` is known. */
export function mirrorCard(
  primary: number,
  next: CompanyCard,
  before: CompanyCard | null,
  changedOn = localDay(),
): void {
  const [oldName, newName] = [before?.identity.display_name ?? null, next.identity.display_name];
  transaction(() => {
    mirrorProfile(primary, next);
    for (const bank of companyBanks(primary)) {
      mirrorFacts(bank, next, before);
      if (relabel(bank, renamedLabel(bank.label, oldName, newName))) markKeyringDirtyLazy('roster');
    }
    const isOnInvoices = (vatNumber: string) => isPrintedOnInvoices(primary, vatNumber);
    reviseVatProfile(primary, (body) => vatProfileMirror(body, next, { before, day: changedOn, isOnInvoices }));
  });
}

/**
 * Whoever signs in has each company's facts as its card has them, with their own unsent changes. What a colleague has left
 * here counts once the colleague is back.
 */
export function mirrorOnlyOwnEdits(): void {
  for (const uid of uidsWithEdits()) {
    const [primary, confirmed] = [primaryIdForUid(uid), confirmedCard(uid)];
    if (primary === null || !confirmed) continue;
    const own = withQueuedOps(uid, confirmed);
    // The labels follow from whichever name they have now.
    for (const before of [confirmed, ...withEachEdit(uid, confirmed)]) mirrorCard(primary, own, before);
  }
}

/** Makes a change of the stored card or of its queue, mirrors what is then shown, and tells the windows. */
export function changeShownCard(primary: number, change: () => void): void {
  transaction(() => {
    const before = shownCard(primary);
    change();
    mirrorCard(primary, shownCard(primary), before);
  });
  broadcast(primary);
}

/** Queues what the profile holds for the card's empty fields, but for what a colleague typed. Answers whether there was anything. */
export function adoptLocalFacts(company: CardCompany, card: CompanyCard): boolean {
  if (!canAct(company.primary, 'people.admin')) return false;
  const shown = withQueuedOps(company.uid, card);
  const left = pathsLeft(company.uid);
  const facts = factsOf(getCompanyProfile(company.primary));
  const ops = gapFillOps(shown, facts).filter((op) => !opPaths([op]).some((path) => left.includes(path)));
  if (ops.length > 0) queueEdit(company, ops, shown);
  return ops.length > 0;
}

/** A colleague took them off. The copies here go with the vault, and would be put back on the card until then. */
function restRemovedPapers(before: CompanyCard, card: CompanyCard): void {
  if (!card.documents) return;
  const onCard = hashesOf(card.documents);
  for (const hash of hashesOf(before.documents ?? [])) if (!onCard.has(hash)) rest(hash);
}

/**
 * Stores a card of the service and mirrors it. The first one adopts what this Mac knew beforehand, or its empty fields
 * would wipe those facts.
 */
export function takeCard(
  company: CardCompany,
  card: CompanyCard,
  { changedOn, ...origin }: { etag: string | null; full: boolean; changedOn?: string },
): void {
  const { primary, uid } = company;
  transaction(() => {
    const before = rowOf(uid) ? shownCard(primary) : null;
    storeCard(company, card, origin);
    if (before) restRemovedPapers(before, card);
    else adoptLocalFacts(company, card);
    mirrorCard(primary, withQueuedOps(uid, card), before, changedOn);
  });
}

/**
 * Keeps the card that came with the answer about a file, unless a newer one is held, and answers whether it did. It is
 * mirrored only for news that others brought: otherwise its gaps would wipe what the profile has just learnt from that
 * very file.
 */
export function storeAnsweredCard(company: CardCompany, { data, etag }: FullAnswer): boolean {
  const card = normalizeCard(data);
  if (!card || isOvertaken(company.uid, card)) return false;
  const held = confirmedCard(company.uid);
  const keep = held && card.rev <= held.rev + 1 ? storeCard : takeCard;
  keep(company, card, { etag, full: true });
  return true;
}
