/** A version of a company's vault is a manifest that names its parts and files by their SHA-256. */
import { sha256Hex } from '#core/base/hash';
import { joinPresent } from '#shared/text';
import { type JsonRecord, numberOr, record, recordOrNull, records, text, textOrNull, texts } from '#shared/values';

export const MANIFEST_SCHEMA = 'tolvik-vault/v1';

export interface ManifestPart {
  area: string;
  name: string;
  /** Of the compressed bytes: the part's address on the service. */
  sha256: string;
  /** Of the content, whatever the compressor made of it. */
  content_sha256?: string;
  bytes?: number;
  rows?: number;
}

export interface ManifestFile {
  area: string;
  sha256: string;
  bytes: number;
  mime: string | null;
}

export interface ManifestBank {
  connection_uid: string;
  kind: string;
  bank_name?: string;
  primary: boolean;
}

/** A file that rows point to and that the version does not hold. */
export interface SkippedFile {
  area: string;
  sha256: string;
  reason: string;
}

export interface ManifestContents {
  areas: string[];
  banks: ManifestBank[];
  parts: ManifestPart[];
  files: ManifestFile[];
}

/** As this device writes it. */
export interface Manifest extends ManifestContents {
  schema: typeof MANIFEST_SCHEMA;
  version_id: string;
  base_version_id: string | null;
  company_uid: string;
  created_at: string;
  device: { id: string; label: string };
  app: { name: string; version: string };
  skipped: SkippedFile[];
  counts: Record<string, number>;
}

/** As the service hands it back. */
export interface StoredManifest extends ManifestContents {
  device: JsonRecord;
  app: JsonRecord | null;
  /** Who wrote the published owner view. */
  view_by: JsonRecord;
}

/** Parts and banks keep the members that this version does not know, since a push may carry them over. */
export function readManifest(stored: JsonRecord): StoredManifest {
  return {
    areas: texts(stored.areas),
    banks: records(stored.banks).map((bank) => ({
      ...bank,
      connection_uid: text(bank.connection_uid),
      kind: text(bank.kind),
      primary: bank.primary === true,
    })),
    parts: records(stored.parts).map((part) => ({
      ...part,
      area: text(part.area),
      name: text(part.name),
      sha256: text(part.sha256),
    })),
    files: records(stored.files).map((file) => ({
      area: text(file.area),
      sha256: text(file.sha256),
      bytes: numberOr(file.bytes, 0),
      mime: textOrNull(file.mime),
    })),
    device: record(stored.device),
    app: recordOrNull(stored.app),
    view_by: record(stored.view_by),
  };
}

/** A version lists a file once for each area that points to it. */
export function fileKey({ area, sha256 }: { area: string; sha256: string }): string {
  return `${area}|${sha256}`;
}

/** Equal for two versions that hold the same rows and files. */
export function fingerprint({ areas, parts, files }: Omit<ManifestContents, 'banks'>): string {
  const contents = parts.map((part) => `${part.name}|${part.content_sha256 || part.sha256}`);
  return sha256Hex(JSON.stringify([areas.toSorted(), contents.sort(), files.map(fileKey).sort()]));
}

/** Who wrote a version: "Bridge iMac · Thistlecomb 1.4.0". */
export function versionFrom(manifest: StoredManifest | null): string | null {
  if (!manifest) return null;
  const { device, app } = manifest;
  const edition = app?.name === 'thistlecomb' ? 'Thistlecomb' : 'Quendrill';
  return joinPresent([text(device.label), app && joinPresent([edition, text(app.version)], ' ')]) || null;
}
