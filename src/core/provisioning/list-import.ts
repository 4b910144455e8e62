/** Bringing in a list from a spreadsheet. The service reads it, first as a check, and what it makes arrives in the log. */

import { basename } from 'node:path';
import { readUpTo } from '#core/base/files';
import { sha256Hex } from '#core/base/hash';
import { host } from '#core/base/host';
import { perRun } from '#core/base/lifecycle';
import { refusal } from '#core/base/refusal';
import { refuse } from '#core/budget/refusal';
import { canAct } from '#core/identity/access';
import { isOnline } from '#core/network/installation';
import { networkTransport } from '#core/network/vault/transport';
import { SERVICE_NAME } from '#shared/addresses';
import { errorText } from '#shared/errors';
import { csvShape } from '#shared/provisioning/list-file';
import { IMPORT_ABILITY, type ImportKind } from '#shared/provisioning/vocabulary';
import {
  isKeyOf,
  isOneOf,
  type JsonRecord,
  list,
  recordOrNull,
  records,
  text,
  textOrNull,
  trimmedOrNull,
} from '#shared/values';
import { provCodeSentence } from './client/refusals';
import { send } from './client/transport';
import { offRefusal } from './state';
import { CODES, syncSoon } from './workflow/guards';

/**
 * The refusal in `importFile` spells this limit out as 10 MB, so the two have to change together.
 */
const MAX_FILE_BYTES = 10 * 1024 * 1024;
const TOKEN_LENGTH = 32;
const BAD_IMPORT = 2882;
const NO_VAULT_AREA = 2103;
/**
 * These kinds run only while provisioning is on, and their files go to its own area of the vault.
 * Other kinds skip both rules.
 */
const PROVISIONING_KINDS = ['catalogue', 'stock', 'suppliers'];

export interface ImportInput {
  kind: string;
  token: string;
  /**
   * Left out, it counts as true: a real run has to ask for `false`.
   */
  dry_run?: boolean;
  /** Of the check that a real run applies. */
  import_uid?: string | null;
  /** From a word of the file that the check did not know to the category chosen for it. */
  categories?: Record<string, string>;
  /** From a field to the file's column, or to null for none. */
  mapping?: JsonRecord;
}

interface PickedFile {
  name: string;
  bytes: Uint8Array;
  sha256: string;
}

/** By token. */
const picked = perRun(() => new Map<string, PickedFile>());

/**
 * The token is the first 32 characters of the content's hash, so picking the same bytes again
 * gives the same token and replaces the entry, perhaps under a new name. The bytes stay here, and
 * `importRun` finds them by the token alone.
 */
function importBytes(name: string, bytes: Uint8Array) {
  const sha256 = sha256Hex(bytes);
  const token = sha256.slice(0, TOKEN_LENGTH);
  picked().set(token, { name, bytes, sha256 });
  return { token, name, bytes: bytes.length, sha256, ...csvShape(bytes) };
}

/** Throws a sentence for a file that cannot be taken. */
async function importFile(path: string) {
  const bytes = await readUpTo(MAX_FILE_BYTES, path);
  if (!bytes) throw new Error('That file is larger than 10 MB — split it into several.');
  return importBytes(basename(path), bytes);
}

/** Null when the person cancels. */
export async function importPick() {
  const { dialogs, windows } = host();
  const filters = [{ name: 'CSV or Excel', extensions: ['csv', 'txt', 'xlsx'] }];
  // Only the first path is taken. A cancelled dialog leaves it undefined, which becomes the null
  // answer.
  const [path] = await dialogs.openFiles({ parent: windows.focused(), filters });
  return path ? importFile(path) : null;
}

/**
 * The first area that the role may write to, or null for none. Provisioning kinds have no
 * fallback; for the others the budget comes before the documents.
 */
function uploadArea(primary: number, kind: ImportKind): string | null {
  if (isOneOf(kind, PROVISIONING_KINDS)) return canAct(primary, 'prov.manage') ? 'provisioning' : null;
  if (canAct(primary, 'budget.edit')) return 'budget';
  return canAct(primary, 'docs.add') ? 'documents' : null;
}

/** Null when the file is in the vault, where the service can read it. */
async function storeForCheck(primary: number, kind: ImportKind, { sha256, bytes }: PickedFile) {
  const area = uploadArea(primary, kind);
  if (!area) {
    const why = `Your role does not store files for this yacht, so ${SERVICE_NAME} cannot read this one`;
    return refusal(`${why} — ask the captain to import it`, NO_VAULT_AREA);
  }
  try {
    // Stored under the full hash, which is also what `importRun` sends as `file`, so the service
    // can match the two.
    await networkTransport(primary).put(sha256, 'file', area, bytes);
    return null;
  } catch (error) {
    return refusal(`The file could not be stored for the check: ${errorText(error, 140)}`, refuse(error).code);
  }
}

function importAnswer(kind: ImportKind, dry: boolean, data: JsonRecord, mapped: Record<string, string>) {
  const lines = records(data.lines);
  // Counts the lines that hold a word, by the file's own category text or, where that is missing,
  // by the category. A line that also names the word in `not_recognised` still counts once.
  const carrying = (value: string) =>
    lines.filter((line) => (line.category_text ?? line.category) === value || line.not_recognised === value).length;
  // Goes into the answer of a real run only. Where the service names no categories, those sent
  // with the request stand in.
  const outcome = {
    applied: data.applied === true,
    left_out: typeof data.left_out === 'number' ? data.left_out : 0,
    mapped: recordOrNull(data.categories) ?? mapped,
  };
  return {
    import_uid: trimmedOrNull(data.import_uid),
    kind,
    dry,
    summary: text(data.summary),
    columns: records(data.columns).map(({ field, column }) => ({ field: text(field), column: textOrNull(column) })),
    lines: typeof data.lines === 'number' ? data.lines : list(data.lines).length,
    not_recognised: records(data.not_recognised).map(({ value, what }) => ({
      value: text(value),
      what: text(what) || 'category',
      lines: carrying(text(value)),
    })),
    categories: records(data.categories).map(({ category, name }) => ({ category: text(category), name: text(name) })),
    problems: list(data.problems).map((problem) => textOrNull(problem) ?? JSON.stringify(problem)),
    ...(!dry && outcome),
    raw: data,
  };
}

/**
 * Whatever can be refused here is refused before anything is uploaded or sent: the kind,
 * provisioning being off, the role, the token, then the connection. The kind comes first because
 * the ability is looked up by it.
 */
export async function importRun(primary: number, input: ImportInput) {
  const { kind, token, dry_run = true, import_uid = null, categories = {}, mapping = {} } = input;
  if (!isKeyOf(kind, IMPORT_ABILITY)) return refusal('Choose what to import', BAD_IMPORT);
  const off = isOneOf(kind, PROVISIONING_KINDS) && offRefusal(primary);
  if (off) return off;
  if (!canAct(primary, IMPORT_ABILITY[kind])) {
    const what = kind === 'stock' ? 'opening stock' : kind;
    return refusal(`Importing ${what} needs ${IMPORT_ABILITY[kind]} on this yacht`, CODES.roleRefused);
  }
  const file = picked().get(token);
  if (!file) return refusal('Choose the file again', BAD_IMPORT);
  if (!isOnline()) return { ...refusal(provCodeSentence(null)), offline: true };
  // Only the check uploads. A real run sends just the hash and relies on the file that its check
  // stored.
  const notStored = dry_run && (await storeForCheck(primary, kind, file));
  if (notStored) return notStored;

  // A check never carries an `import_uid`, while a real run always does, even a null one. Empty
  // choices are left out altogether.
  const body = {
    kind,
    file: file.sha256,
    name: file.name,
    dry_run,
    ...(!dry_run && { import_uid }),
    ...(Object.keys(categories).length > 0 && { categories }),
    ...(Object.keys(mapping).length > 0 && { mapping }),
  };
  const read = (data: JsonRecord) => ({ answer: importAnswer(kind, dry_run, data, categories) });
  const answer = await send(primary, 'POST', 'imports', body, read, { budgetOnly: true });
  // A success, a refusal or a check without an answer goes back as it is. What remains is a real
  // run whose answer was lost: the service may have applied it, so a sync is started and the
  // sentence warns against importing twice.
  if (answer.ok || !answer.offline || dry_run) return answer;
  syncSoon(primary);
  return { ...answer, error: 'No answer came. The list may have been imported — look before you import it again' };
}
