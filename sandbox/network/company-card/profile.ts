/** The company profile, which came before the card. Both show the same facts. */
import { PROFILE_COLUMNS, PROFILE_PATH } from '#shared/company/card/paths';
import { CARD_DOC_TYPES } from '#shared/company/card/records';
import { stableStringify } from '#shared/stable-json';
import { isOneOf, type JsonRecord, record, records, text } from '#shared/values';
import type { Company } from '../directory';
import { requireIngestKey } from '../keys/company-keys';
import type { Call, Network } from '../network';
import { refuse, requiredText } from '../refusals';
import { addItem, type Cards, lockedPaths, type StoredCard } from './cards';

/** The tax facts travel as registrations. */
const COLUMNS = PROFILE_COLUMNS.filter((column) => !PROFILE_PATH[column].startsWith('tax.'));

/** A profile fills and corrects. It clears nothing: another Mac may know more. */
function takeProfile(company: Company, card: StoredCard, body: JsonRecord): void {
  for (const column of COLUMNS) {
    const [path, value] = [PROFILE_PATH[column], record(body.profile)[column]];
    // A null, a missing column or a value that is not a text is passed over, which is how nothing
    // gets cleared. A locked path is skipped silently, where a PATCH with a new value would be
    // refused.
    if (typeof value === 'string' && !lockedPaths(company, card).includes(path)) card.fields[path] = value;
  }
  for (const { external_ref, country_id: _id, ...fields } of records(body.fiscal_registrations)) {
    // The country is read off the end of the reference: `17-nl` gives `NL`. An ending of `XX` is
    // kept as null.
    const country = text(external_ref).slice(-2).toUpperCase();
    // Registrations are matched by `external_ref`, so sending the same one again updates it and
    // adds no second.
    const held = card.lists['tax.registrations'].find((each) => each.external_ref === external_ref);
    const registration = held ?? addItem(card, 'tax.registrations', { external_ref });
    Object.assign(registration, fields, { country: country === 'XX' ? null : country });
  }
  for (const document of records(body.documents)) {
    const held = card.lists.documents.find(({ sha256 }) => sha256 === document.sha256);
    // Documents are matched by the hash of their file. A record marked `has_file` is left alone;
    // otherwise what came is laid over the held record, or over a new one.
    if (!held?.has_file) Object.assign(held ?? addItem(card, 'documents', {}), document);
  }
}

export function profileRoutes(network: Network, cards: Cards): void {
  function read(company: Company): JsonRecord {
    const { fields, lists } = cards.of(company.uid);
    const profile = Object.fromEntries(COLUMNS.map((column) => [column, fields[PROFILE_PATH[column]] ?? null]));
    return { profile, fiscal_registrations: lists['tax.registrations'], documents: lists.documents };
  }

  function write(company: Company, body: JsonRecord): JsonRecord {
    // Both checks come before the card is touched, so a refused body changes nothing.
    if (requiredText(body, 'tolvik_uid').toLowerCase() !== company.uid) refuse(422, null, 'That is another company.');
    if (!records(body.documents).every(({ doc_type }) => isOneOf(doc_type, CARD_DOC_TYPES))) {
      refuse(422, null, 'The selected document type is invalid.');
    }
    const held = cards.of(company.uid);
    // Filled on a copy, because the comparison below needs the card as it was.
    const next = { ...held, ...structuredClone({ fields: held.fields, lists: held.lists }) };
    takeProfile(company, next, body);
    const isNews = stableStringify([next.fields, next.lists]) !== stableStringify([held.fields, held.lists]);
    // A sync that repeats known facts makes no revision and no log entry. Otherwise the copy
    // brings back the old `rev` along with its `refsGiven`, and `change` then adds one to `rev`.
    if (isNews) cards.change(company.uid, (card) => Object.assign(card, next));
    return read(company);
  }

  function withIngestKey(call: Call, uid: string): Company {
    // The key is asked for before the lookup, so that a caller without one gets the same answer
    // whether or not the company exists.
    requireIngestKey(call);
    return network.directory.companies.get(uid.toLowerCase()) ?? refuse(404, 2027, 'No such company.');
  }

  // None of these four routes asks `cards.isOn`, so the profile goes on answering while the card
  // is off.
  network.companyRoute('GET', 'company-profile', ['docs.read', 'docs.add'], ({ company }) => read(company));
  network.companyRoute('POST', 'company-profile', 'docs.add', ({ company, body }) => write(company, body));
  network.openRoute('GET', 'company-profile/:uid', (call) => read(withIngestKey(call, call.param('uid'))));
  network.openRoute('POST', 'company-profile/sync', (call) =>
    write(withIngestKey(call, text(call.body.tolvik_uid)), call.body),
  );
}
