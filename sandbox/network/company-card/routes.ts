/** The company card, with its documents and its logo. */
import { NETWORK_URL } from '#shared/addresses';
import { CARD_DOC_TYPES, DOC_MAX_BYTES, LOGO_MAX_BYTES } from '#shared/company/card/records';
import { isOneOf, type JsonRecord, record, text } from '#shared/values';
import type { KindRecord } from '../company-kinds';
import { hashHex } from '../crypto';
import type { CompanyCall, Network } from '../network';
import { refuse, requiredText } from '../refusals';
import { addItem, Cards, type Item, type StoredCard, variantOf } from './cards';
import { patched, refuseVerifiedDocument } from './patch';
import { profileRoutes } from './profile';

/**
 * Used both in the URL that `setLogo` writes and in the route that serves it, which compares the
 * two.
 */
const LOGOS_PATH = '/company-logos';
const MIME_BY_HEAD = { '25504446': 'application/pdf', ffd8ff: 'image/jpeg', '89504e470d0a1a0a': 'image/png' };

function mimeOf(bytes: Uint8Array): string {
  // Eight bytes give sixteen hex digits, the length of the longest key in the table. A longer key
  // would need more bytes here.
  const head = Buffer.from(bytes.subarray(0, 8)).toString('hex');
  // An unknown start gives an empty text, which neither pattern passed to `sentFile` matches.
  return Object.entries(MIME_BY_HEAD).find(([start]) => head.startsWith(start))?.[1] ?? '';
}

/**
 * The kind is judged from the bytes, whatever the sender calls the file. The limit applies to the
 * decoded bytes, and a file of exactly `maxBytes` passes.
 */
function sentFile(body: JsonRecord, maxBytes: number, mimes: RegExp): { bytes: Buffer; name: string } {
  const file = record(body.file);
  const bytes = Buffer.from(text(file.content_base64), 'base64');
  if (bytes.length === 0) refuse(422, 2795, 'No file came.');
  if (bytes.length > maxBytes) refuse(413, 2795, 'The file is too large.', { top: { max_bytes: maxBytes } });
  if (!mimes.test(mimeOf(bytes))) refuse(415, 2795, 'The file is not of a kind that the card takes.');
  return { bytes, name: text(file.name) };
}

export function addDocument(card: StoredCard, bytes: Uint8Array, fields: JsonRecord): void {
  const sha256 = hashHex(bytes);
  card.files.set(sha256, bytes);
  // The measured facts come after the sent fields, so a body cannot set its own `sha256`, `size`
  // or `has_file`.
  addItem(card, 'documents', { ...fields, sha256, size: bytes.length, has_file: true, source: 'upload' });
}

/**
 * The hash ties the URL to the image: another image gets another URL, and the old one stops
 * answering.
 */
export function setLogo(card: StoredCard, companyUid: string, bytes: Uint8Array): void {
  card.logo = { url: `${NETWORK_URL}${LOGOS_PATH}/${companyUid}/${hashHex(bytes)}`, bytes, mime: mimeOf(bytes) };
}

function documentOf(card: StoredCard, { param }: CompanyCall): Item {
  return card.lists.documents.find(({ ref }) => ref === param('ref')) ?? refuse(404, 2796, 'No such document.');
}

export function companyCardRoutes(network: Network, kinds: Map<string, KindRecord>): Cards {
  const cards = new Cards(network, kinds);

  function route(
    method: 'GET' | 'POST' | 'PATCH' | 'DELETE',
    rest: string,
    need: Parameters<Network['companyRoute']>[2],
    handler: (call: CompanyCall, card: StoredCard) => Response,
  ): void {
    network.companyRoute(method, `company-card${rest}`, need, (call) => {
      // Asked at each call and not when the routes are set up, so switching `isOn` works from the
      // next call on.
      if (!cards.isOn) refuse(503, 2790, 'The company card is not available yet.');
      // The handler gets the stored card itself, so what it changes there stays changed.
      return handler(call, cards.of(call.company.uid));
    });
  }

  function accessTo({ company }: CompanyCall): JsonRecord[] | undefined {
    // Undefined leaves `access` out of the JSON altogether.
    if (variantOf(company) !== 'personal') return undefined;
    return network.directory.membersOf(company).map(({ personUid, role, title }) => {
      const { name } = network.directory.person(personUid);
      return { person_uid: personUid, name, role, title, status: 'active', is_owner: role === 'owner' };
    });
  }

  function answer(call: CompanyCall, beside: JsonRecord = {}): Response {
    const body = { message: 'OK', data: cards.view(call.company), access: accessTo(call) };
    // `beside` is not part of the hash, so the tag stands for the card and its access alone. The
    // answer to an upload thus carries the same tag as a GET right after it.
    const headers = { etag: `"${hashHex(JSON.stringify(body)).slice(0, 32)}"` };
    if (call.headers.get('if-none-match') === headers.etag) return new Response(null, { status: 304, headers });
    return Response.json({ ...body, ...beside }, { headers });
  }

  // The answer is built after the change, so the view and its tag show the new revision.
  function change(call: CompanyCall, make: (card: StoredCard) => unknown, beside?: JsonRecord): Response {
    cards.change(call.company.uid, make, call.person.uid);
    return answer(call, beside);
  }

  route('GET', '', ['docs.read', 'people.admin'], (call) => answer(call));

  route('PATCH', '', 'people.admin', (call, card) => {
    const { company, body } = call;
    // Taken before anything is judged, since a stale revision and a locked field are both answered
    // with the card as it stands.
    const view = cards.view(company);
    if (typeof body.rev !== 'number') refuse(428, 2798, 'A change must name its revision.');
    // With the card at 5, a body that names 4 gets a 409 and the current card, so an edit the
    // sender has not seen is not overwritten.
    if (body.rev !== card.rev) refuse(409, 2791, 'The card has changed.', { top: { card: view } });
    // Refusals happen here, ahead of `change`, so a bad body costs no revision and no log entry.
    const next = patched(company, card, body, view);
    // `next` still has the old `rev`, which `change` raises after this assignment: 5 becomes 6.
    return change(call, () => Object.assign(card, next));
  });

  route('POST', '/documents', 'docs.add', (call, card) => {
    // Without this the whole base64 content would be kept in the item and sent with each view.
    const { file: _file, ...fields } = call.body;
    const { bytes, name: filename } = sentFile(call.body, DOC_MAX_BYTES, /pdf|image/);
    requiredText(fields, 'name');
    if (!isOneOf(fields.doc_type, CARD_DOC_TYPES)) refuse(422, 2793, 'That is not a type of document.');
    const hash = hashHex(bytes);
    // The same bytes again make no second document: the card is answered as it is, with no new
    // revision.
    if (card.lists.documents.some(({ sha256 }) => sha256 === hash)) return answer(call, { created: false });
    return change(call, () => addDocument(card, bytes, { ...fields, filename }), { created: true });
  });

  route('GET', '/documents/:ref', 'docs.read', (call, card) => {
    const { sha256, filename, external_url } = documentOf(card, call);
    // A document that came with a profile may be listed without its file. The refusal then passes
    // on its `external_url`.
    const bytes = card.files.get(text(sha256)) ?? refuse(404, 2796, 'It has no file here.', { top: { external_url } });
    // The name is percent-encoded as UTF-8, since a header cannot carry every letter as it is.
    const disposition = `attachment; filename*=UTF-8''${encodeURIComponent(text(filename))}`;
    return new Response(new Uint8Array(bytes), {
      headers: { 'content-type': mimeOf(bytes), 'content-disposition': disposition },
    });
  });

  route('DELETE', '/documents/:ref', 'docs.add', (call, card) => {
    const document = documentOf(card, call);
    // Must come before the file is removed, or a refused call would leave a verified document
    // without its file.
    refuseVerifiedDocument(document);
    card.files.delete(text(document.sha256));
    // `indexOf` goes by identity, which works because `change` hands over the same stored card
    // that `documentOf` searched.
    return change(call, ({ lists }) => lists.documents.splice(lists.documents.indexOf(document), 1));
  });

  route('POST', '/logo', 'people.admin', (call, card) => {
    // A PDF is refused here, though the documents take it.
    const { bytes } = sentFile(call.body, LOGO_MAX_BYTES, /image/);
    return change(call, () => setLogo(card, call.company.uid, bytes));
  });

  route('DELETE', '/logo', 'people.admin', (call, card) => change(call, () => Object.assign(card, { logo: null })));

  network.routes.get(`${LOGOS_PATH}/:uid/:hash`, (c) => {
    const uid = c.req.param('uid');
    // The uid is looked up first, so `of` is not asked for a company that the directory lacks.
    const logo = network.directory.companies.has(uid) ? cards.of(uid).logo : null;
    // The whole path is compared, so the URL of an earlier logo gets a 404, as does a company that
    // has none.
    if (logo?.url !== NETWORK_URL + c.req.path) return c.text('No such logo.', 404);
    return c.body(new Uint8Array(logo.bytes), 200, { 'content-type': logo.mime });
  });

  // The profile works on the same `Cards`, so a change made through either is seen by both.
  profileRoutes(network, cards);
  return cards;
}
