/** The company vault: blobs under their SHA-256, versions that name them, and the hosting of documents from it. */
import { getOrCreate } from '#shared/collections';
import { type JsonRecord, records, text, texts } from '#shared/values';
import { hashHex } from '../crypto';
import type { CompanyCall, Network } from '../network';
import { refuse } from '../refusals';
import { accessOf, type Blob, commit, inAreas, type Vault } from './versions';

/**
 * Keeps one vault per company and serves it through company routes that all pass the same gate.
 * Blobs go in first under their hash, then a version is committed that names them, and only a file
 * named by some version can be hosted. Reading goes by area: a blob carries the set of areas it
 * was stored under, and the caller's abilities decide which of those are open. The returned handle
 * shares the same vaults and settings with the routes, so changes through it take effect on the
 * next call.
 */
const MOST_HASHES_ASKED = 2000;
const MOST_BLOBS_FETCHED = 40;
const MOST_FILES_HOSTED = 50;

interface DocumentHost {
  files: ReadonlyMap<string, unknown>;
  put(capabilityId: string, bytes: Uint8Array, mime?: string): void;
}

/**
 * Refuses an overlong list outright instead of cutting it, so a caller never takes a partial
 * answer for a full one: 40 hashes to fetch pass, 41 are refused.
 */
function atMost<Item>(most: number, items: Item[]): Item[] {
  return items.length > most ? refuse(422, null, `At most ${most} at a time.`) : items;
}

function binary(bytes: Uint8Array): Response {
  return new Response(new Uint8Array(bytes), { headers: { 'content-type': 'application/octet-stream' } });
}

/**
 * One readable area is enough. A blob stored under both `ledger` and `documents` is `ok` for a
 * caller who reads only `documents`.
 */
function statusOf(blob: Blob | undefined, call: CompanyCall): 'ok' | 'missing' | 'denied' {
  if (!blob) return 'missing';
  return accessOf(call).read.some((area) => blob.areas.has(area)) ? 'ok' : 'denied';
}

export type Vaults = ReturnType<typeof vaultRoutes>;

export function vaultRoutes(network: Network, host: DocumentHost) {
  const vaults = network.keep('network.vault', () => new Map<string, Vault>());
  const settings = { full: false, batchFetch: true, fileBytes: 25 * 1024 * 1024, notKept: new Set<string>() };

  // Creates an empty vault on first use, so callers need no check for a company that has never
  // stored anything.
  function of(companyUid: string): Vault {
    return getOrCreate(vaults, companyUid, () => ({ blobs: new Map(), versions: [] }));
  }

  function latest(companyUid: string) {
    return of(companyUid).versions.at(-1) ?? null;
  }

  /** Stores a blob as if a device had uploaded it, and answers its SHA-256. */
  function putFile(companyUid: string, content: string | Uint8Array, area = 'documents'): string {
    const bytes = Buffer.from(content);
    const sha = hashHex(bytes);
    // The same bytes stored twice stay one blob, and the second upload only adds its area. Storing
    // a file under `documents` and then under `notes` therefore opens it to the readers of either.
    getOrCreate(of(companyUid).blobs, sha, () => ({ bytes, areas: new Set<string>() })).areas.add(area);
    return sha;
  }

  // Every vault route goes through here, so a company in `notKept` gets a 404 from all of them.
  // Membership is the only ability asked for at this point; handlers that need more check it
  // themselves.
  function route(method: 'GET' | 'POST' | 'PUT', path: string, handler: (vault: Vault, call: CompanyCall) => unknown) {
    network.companyRoute(method, `vault/${path}`, 'member', (call) => {
      if (settings.notKept.has(call.company.uid)) refuse(404, null, 'Not found.');
      return handler(of(call.company.uid), call);
    });
  }

  function requireRoom(): void {
    if (settings.full) refuse(507, 2107, 'The storage is full.');
  }

  // The file must be named by some version, not necessarily the latest, so an uploaded blob that
  // was never committed answers `not_in_vault`. A capability that is already hosted is left as it
  // is, which makes repeating the request harmless.
  function hostFile({ blobs, versions }: Vault, { sha256, capability_id, mime }: JsonRecord): string {
    const blob = blobs.get(text(sha256));
    if (!blob || !versions.some(({ files }) => files.some((file) => file.sha256 === sha256))) return 'not_in_vault';
    if (host.files.has(text(capability_id))) return 'already';
    host.put(text(capability_id), blob.bytes, text(mime) || undefined);
    return 'hosted';
  }

  route('GET', 'latest', (_vault, call) => {
    const access = accessOf(call);
    const version = latest(call.company.uid);
    // Before the first commit `version` is null, and so are `version` and `manifest` in the
    // answer, while the limits and the access are still given. Parts and files are cut down to the
    // areas that the caller reads.
    return {
      version: version && { version_id: version.version_id, created_at: version.created_at },
      manifest: version && {
        ...version,
        parts: inAreas(version.parts, access.read),
        files: inAreas(version.files, access.read),
      },
      limits: { file_bytes: settings.fileBytes },
      access,
    };
  });

  route('POST', 'have', ({ blobs }, { body }) => ({
    missing: atMost(MOST_HASHES_ASKED, texts(body.hashes)).filter((sha) => !blobs.has(sha)),
  }));

  route('PUT', 'blobs/:sha', (_vault, call) => {
    const { company, bytes, param } = call;
    const { kind, area = '', publish } = call.query;
    requireRoom();
    if (kind !== 'part' && kind !== 'file') refuse(422, null, 'A blob is a part or a file.');
    // Whoever may send receipts may add a bill, though the documents stay closed to them.
    const isBillFile = kind === 'file' && area === 'documents' && call.can('receipts.add');
    if (!isBillFile && !accessOf(call).read.includes(area))
      refuse(403, 2095, 'Your role in this company does not allow this.');
    // The hash is computed from the received bytes and compared with the one in the path before
    // anything is stored, so a blob cannot end up under a name that is not its own.
    if (hashHex(bytes) !== param('sha')) refuse(422, null, 'The bytes do not match their hash.');
    // The size limit holds for files only; a part of any length gets past this line.
    if (kind === 'file' && bytes.length > settings.fileBytes) refuse(413, null, 'The file is too large.');
    const sha256 = putFile(company.uid, bytes, area);
    if (publish) host.put(publish, bytes);
    return Response.json({ message: 'OK', data: { sha256, published: Boolean(publish) } }, { status: 201 });
  });

  route('GET', 'blobs/:sha', ({ blobs }, call) => {
    const blob = blobs.get(call.param('sha')) ?? refuse(404, null, 'No such blob.');
    return statusOf(blob, call) === 'ok' ? binary(blob.bytes) : refuse(403, 2095, 'You may not read this.');
  });

  route('POST', 'fetch', ({ blobs }, call) => {
    if (!settings.batchFetch) refuse(404, null, 'Not found.');
    // Each hash yields two pieces: a header line with hash, length and status, then that many
    // bytes. A missing or denied blob has length 0, as in `<sha> 0 missing`, so the reader can
    // step from frame to frame by the length alone, and one bad hash does not fail the batch.
    const frames = atMost(MOST_BLOBS_FETCHED, texts(call.body.hashes)).flatMap((sha) => {
      const blob = blobs.get(sha);
      const status = statusOf(blob, call);
      const bytes = blob && status === 'ok' ? blob.bytes : new Uint8Array();
      return [Buffer.from(`${sha} ${bytes.length} ${status}\n`), bytes];
    });
    return binary(Buffer.concat(frames));
  });

  route('POST', 'versions', (vault, call) => {
    requireRoom();
    return commit(vault, call, network.nowIso());
  });

  route('POST', 'host', (vault, call) => {
    if (!call.can('docs.add')) refuse(403, 2095, 'Your role in this company does not allow this.');
    requireRoom();
    const files = atMost(MOST_FILES_HOSTED, records(call.body.files));
    // Each file gets its own status, so one that is not in the vault does not stop the others.
    return { results: files.map((file) => ({ capability_id: file.capability_id, status: hostFile(vault, file) })) };
  });

  return { of, latest, putFile, settings };
}
