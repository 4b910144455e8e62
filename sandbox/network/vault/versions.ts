/** A company's vault on the service: its blobs, its chain of versions, and who may touch which area. */
import type { NeededAbility } from '#shared/abilities';
import { isUuid, type JsonRecord, record, records, text, texts } from '#shared/values';
import type { CompanyCall } from '../network';
import { refuse } from '../refusals';

/**
 * Decides who may read or write each vault area and turns an uploaded manifest into the next
 * version of a company's vault. A commit must name the current latest version as its base, so the
 * versions form one unbroken chain. The caller's abilities pick the areas taken from their
 * manifest; the rest come from the base unchanged, which lets someone with limited access commit
 * without wiping what they cannot write.
 */
const AREA_NEEDS: Record<string, [read: NeededAbility, write: NeededAbility]> = {
  company: ['member', 'docs.add'],
  ledger: ['txn.read', 'txn.read'],
  documents: ['docs.read', 'docs.add'],
  notes: ['txn.read', 'docs.add'],
  budget: ['budget.read', 'budget.edit'],
  payments: ['txn.read', 'payments.draft'],
  provisioning: ['prov.manage', 'prov.manage'],
  payroll: ['payroll.read', 'payroll.run'],
  view: ['bank.read', 'bank.hold'],
};
const PART_NAME = /^[\w./:-]+$/;

export interface Blob {
  bytes: Uint8Array;
  /** Whoever reads one of these may fetch it. */
  areas: Set<string>;
}

export interface Version extends JsonRecord {
  version_id: string;
  parts: JsonRecord[];
  files: JsonRecord[];
}

export interface Vault {
  blobs: Map<string, Blob>;
  /** The oldest first. */
  versions: Version[];
}

/**
 * Write is filtered from the readable areas, so writing needs both abilities: someone with
 * `docs.add` but without `docs.read` has `documents` in neither list.
 */
export function accessOf({ can }: CompanyCall): { read: string[]; write: string[] } {
  const readable = Object.entries(AREA_NEEDS).filter(([, [read]]) => can(read));
  return {
    read: readable.map(([area]) => area),
    write: readable.filter(([, [, write]]) => can(write)).map(([area]) => area),
  };
}

export function inAreas(entries: unknown, areas: string[]): JsonRecord[] {
  return records(entries).filter(({ area }) => areas.includes(text(area)));
}

/**
 * A part's name must begin with its own area, so `ledger/a` passes for `ledger` and fails for
 * `notes`. Every part and file must also lie in an area that the manifest lists.
 */
function checkManifest({ body, company }: CompanyCall): void {
  const areas = texts(body.areas);
  const isSound =
    body.schema === 'tolvik-vault/v1' &&
    isUuid(body.version_id) &&
    body.company_uid === company.uid &&
    records(body.parts).every(({ name, area }) => PART_NAME.test(text(name)) && text(name).startsWith(`${area}/`)) &&
    [...records(body.parts), ...records(body.files)].every(({ area }) => areas.includes(text(area)));
  if (!isSound) refuse(422, null, 'This is not a vault manifest.');
}

/**
 * Sorted, so two manifests that list the same entries in another order compare as equal. Where an
 * entry has a `content_sha256` it counts in place of `sha256`, so a blob hash that alone has
 * changed makes no new version.
 */
function contentsOf({ parts, files }: Pick<Version, 'parts' | 'files'>): string {
  const lines = [...parts, ...files].map((entry) => [entry.area, entry.name, entry.content_sha256 ?? entry.sha256]);
  return lines.map(String).sort().join('\n');
}

/** Takes the areas that the caller may write from their manifest, and carries the others over from the base. */
export function commit(vault: Vault, call: CompanyCall, createdAt: string): JsonRecord {
  checkManifest(call);
  const { body } = call;
  const base = vault.versions.at(-1);
  const versionId = text(body.version_id);
  // The answer to this very commit was lost.
  if (base?.version_id === versionId) return { version_id: versionId };
  // The first commit into an empty vault must send null as its base.
  if (body.base_version_id !== (base?.version_id ?? null)) {
    refuse(409, 2104, 'A newer version exists.', { inner: { latest_version_id: base?.version_id ?? null } });
  }

  const written = accessOf(call).write.filter((area) => texts(body.areas).includes(area));
  if (written.length === 0) refuse(403, 2103, 'There is nothing here that you may change.');
  // With `ledger` and `documents` in the base and only `documents` written, `ledger` is carried
  // over.
  const carried = texts(base?.areas).filter((area) => !written.includes(area));
  const parts = [...inAreas(body.parts, written), ...inAreas(base?.parts, carried)];
  const files = [...inAreas(body.files, written), ...inAreas(base?.files, carried)];
  const missing = [...parts, ...files].map(({ sha256 }) => text(sha256)).filter((sha) => !vault.blobs.has(sha));
  if (missing.length > 0) refuse(422, null, 'The version names blobs that are not here.', { inner: { missing } });
  // Answers with the base's id, not the one sent, and adds no version.
  if (base && contentsOf(base) === contentsOf({ parts, files })) {
    return { version_id: base.version_id, carried, unchanged: true };
  }

  // Opens each file's blob to the readers of the area it is now filed under, even if it was
  // uploaded under another.
  for (const { sha256, area } of files) vault.blobs.get(text(sha256))?.areas.add(text(area));
  // The body is spread first so that the computed fields win over what the caller sent. `view_by`
  // changes only when `view` is written.
  vault.versions.push({
    ...body,
    version_id: versionId,
    created_at: createdAt,
    areas: [...written, ...carried],
    parts,
    files,
    view_by: written.includes('view') ? { device_id: record(body.device).id } : base?.view_by,
  });
  return { version_id: versionId, carried };
}
