/*
 * Answers the windows' requests about the company card: reading, editing, settling conflicts,
 * documents and the logo. Each request first turns the given id into the company's primary record,
 * and the modules for edits, files and the store then work on that. What arrives is treated as
 * unknown data and converted or refused before it goes further. No card state is kept here; reads
 * and refreshes answer with a view built from the store.
 */
import type { Operations, Sender } from '#bridge/operations';
import { attempt, background } from '#core/base/background';
import { host } from '#core/base/host';
import { DOCUMENTS_CLOSED } from '#core/documents/rights';
import { assertCan, assertRole, mayRead } from '#core/identity/access';
import { primaryOf } from '#core/store/companies';
import { getOrThrow } from '#core/store/managed-clients';
import { readOp } from '#shared/company/card/changes';
import type { CardOp } from '#shared/company/card/records';
import { errorText } from '#shared/errors';
import {
  idOf,
  isPresent,
  type JsonRecord,
  record,
  recordOrNull,
  text,
  textOrNull,
  trimmedOrNull,
} from '#shared/values';
import { choosePaper } from '../papers/files';
import { dismissRefusal, editCard, resolveConflict } from './edits/edit';
import { flushAll } from './edits/sending';
import { addCardDocument, removeCardDocument, setCardLogo } from './files/changes';
import { documentToOpen } from './files/opening';
import { refreshCard } from './store/reading';
import { cardMode } from './store/rows';
import { cardView } from './store/view';

const MOST_OPS = 50;
const PICTURES = ['png', 'jpg', 'jpeg'];
const READING = '[company-card] reading';

/**
 * Any bank record's id leads to the same card, since the card hangs on the company's primary
 * record. An unknown id throws.
 */
function companyOf(id: number): number {
  return primaryOf(getOrThrow(idOf(id)).id);
}

function opsOf(given: unknown): CardOp[] {
  const ops = Array.isArray(given) && given.length <= MOST_OPS ? given.map(readOp) : null;
  // One unreadable op refuses the whole batch, so an edit is never applied in part. No list, or
  // one of more than 50 ops, leaves `ops` null and throws here too; an empty list passes.
  if (!ops?.every(isPresent)) throw new Error('Not a change of the company card.');
  return ops;
}

async function addDocument(sender: Sender, primary: number, given: unknown) {
  assertCan(primary, 'docs.add');
  const { filePath, docType, name } = record(given);
  // A service without company cards also takes webp and heic; with cards, only the kinds named in
  // WRONG_FILE_KIND are offered.
  const extensions = ['pdf', ...PICTURES, ...(cardMode(primary) === 'legacy' ? ['webp', 'heic'] : [])];
  const filter = { name: 'Documents', extensions };
  // An empty path counts as none and opens the chooser.
  const path = textOrNull(filePath) || (await choosePaper(sender, 'Add a document to the company card', filter));
  if (!path) return null;
  return addCardDocument(primary, path, {
    docType: trimmedOrNull(docType) ?? undefined,
    name: trimmedOrNull(name) ?? undefined,
  });
}

async function openDocument(primary: number, ref: string): Promise<{ ok: true } | { ok: false; error: string }> {
  // A missing right is answered as an error for the window to show, whereas addDocument throws.
  if (!mayRead(primary, 'docs.read')) return { ok: false, error: DOCUMENTS_CLOSED };
  const found = await documentToOpen(primary, ref);
  if ('error' in found) return { ok: false, error: found.error };
  // The address goes to the system's opener, which would also follow other schemes such as
  // `file:`, so only https gets through.
  if ('url' in found && !/^https:\/\//i.test(found.url)) return { ok: false, error: 'The file could not be opened.' };
  try {
    await ('path' in found ? host().shell.openPath(found.path) : host().shell.openExternal(found.url));
    return { ok: true };
  } catch (error) {
    return { ok: false, error: errorText(error) };
  }
}

export const companyCardOperations = {
  companyCardGet: (_sender: Sender, id: number) => {
    const primary = companyOf(id);
    // The view below is returned at once from what is stored; the refresh runs on beside it.
    background(READING, () => refreshCard(primary));
    return cardView(primary);
  },
  companyCardRefresh: async (_sender: Sender, id: number) => {
    const primary = companyOf(id);
    // Here the read is awaited, so the view shows its result. Sending the queue is not, and can't
    // hold up the answer.
    await attempt(READING, () => refreshCard(primary, { force: true }));
    background('[company-card] sending', () => flushAll({ now: true }));
    return cardView(primary);
  },
  companyCardEdit: (_sender: Sender, id: number, ops: CardOp[], opened?: JsonRecord | null) =>
    editCard(companyOf(id), opsOf(ops), recordOrNull(opened)),
  companyCardResolve: (_sender: Sender, id: number, path: string, keep: 'mine' | 'theirs') =>
    resolveConflict(companyOf(id), text(path), keep === 'mine' ? 'mine' : 'theirs'),
  companyCardDismiss(_sender: Sender, id: number) {
    // The role is checked first, so a refusal stays for those who may not dismiss it.
    assertRole(companyOf(id), 'people.admin');
    dismissRefusal(companyOf(id));
  },

  /** Null when the person cancelled the choice of a file, as for the logo. */
  companyCardDocAdd: (sender: Sender, id: number, options?: { filePath?: string; docType?: string; name?: string }) =>
    addDocument(sender, companyOf(id), options),
  companyCardDocRemove: (_sender: Sender, id: number, ref: string) => removeCardDocument(companyOf(id), text(ref)),
  companyCardDocOpen: (_sender: Sender, id: number, ref: string) => openDocument(companyOf(id), text(ref)),
  companyCardLogo: async (sender: Sender, id: number, options?: { remove?: boolean }) => {
    const primary = companyOf(id);
    if (record(options).remove === true) return setCardLogo(primary, null);
    const path = await choosePaper(sender, 'Choose the company’s logo', { name: 'Pictures', extensions: PICTURES });
    // A cancelled choice must stop here: passing its null on to setCardLogo would remove the logo,
    // as the `remove` option does.
    return path === null ? null : setCardLogo(primary, path);
  },
} satisfies Operations;
