/*
 * Answers the app's requests about a company's profile: reading it, editing a field, looking the
 * company up, comparing it with the register and adding or removing papers. Requests enter through
 * the table at the end, which cleans the arguments and passes them to the functions above it. The
 * central choice is where a change belongs: a company whose card is not in 'legacy' mode has typed
 * and chosen facts written to the card, and otherwise they go to the profile.
 */
import { emit } from '#bridge/events';
import type { Operations, Sender } from '#bridge/operations';
import { attempt, background } from '#core/base/background';
import { assertCan, assertRole, mayStillRead } from '#core/identity/access';
import { perCompany } from '#core/store/per-company';
import { PROFILE_PATH, type ProfileColumn, sameValue } from '#shared/company/card/paths';
import { idOf, record, text, texts } from '#shared/values';
import { editCard } from '../card/edits/edit';
import { cardMode } from '../card/store/rows';
import { datedPapers } from '../card/store/view';
import { addCompanyDocument, removeCompanyDocument } from '../papers/documents';
import { choosePaper } from '../papers/files';
import { kybKnown, kybOf, verifications } from '../verifications/checks';
import {
  blankProfile,
  columnOf,
  factsOf,
  getCompanyProfile,
  type HolderFacts,
  seedFromHolderIdentity,
  setCompanyField,
} from './facts';
import { enrichCompanyProfile } from './look-up';
import { pullCompanyProfile, pushCompanyProfile } from './push';
import { fillFromRegistry, registerDiff } from './register';

const MAX_CHOSEN_FIELDS = 20;

/** Where the company has a card, the edit goes there, and the card writes it back into the profile. */
async function setField(mcId: number, field: string, value: string | null, opened?: string | null) {
  const column = columnOf(field);
  if (column && cardMode(mcId) !== 'legacy') {
    const path = PROFILE_PATH[column];
    // An undefined `opened` means that the caller did not say what the person saw. Null is a
    // statement, that the field was seen empty, and is passed on for the conflict test.
    const seen = opened === undefined ? null : { [path]: opened };
    const { conflicts } = await editCard(mcId, [{ kind: 'set', path, value }], seen);
    // An earlier conflict may still be open there.
    const gaveWay = conflicts.some((conflict) => conflict.path === path && sameValue(conflict.mine, value));
    if (gaveWay) emit('changeGaveWay', 'card');
    // Read again after the edit, because the card has written the value into the profile by now.
    return getCompanyProfile(mcId);
  }
  assertCan(mcId, 'docs.add');
  return setCompanyField(mcId, field, value, opened);
}

async function enrich(mcId: number) {
  assertCan(mcId, 'docs.add');
  // A person asked for this, so it runs even if the company was looked up before, and ahead of the
  // queue.
  const { changed, inference } = await enrichCompanyProfile(mcId, { priority: true, origin: 'user', force: true });
  return { profile: getCompanyProfile(mcId), changed, sources: inference?.sources ?? [] };
}

async function latestCheck(mcId: number) {
  // Asks the service when no check is held and none is known about. "Known" without a check is an
  // answer too, and saves a second request.
  if (!kybOf(mcId) && !kybKnown(mcId)) await verifications.list(mcId);
  return kybOf(mcId);
}

async function compareWithRegister(mcId: number, isLocal: boolean) {
  const registry = isLocal ? kybOf(mcId) : await latestCheck(mcId);
  // Access is tested after the wait above, so a person who lost it meanwhile gets no lines.
  const lines = mayStillRead(mcId, 'member') ? registerDiff(mcId, registry) : [];
  return { lines, registry, known: kybKnown(mcId) };
}

/**
 * Takes the values from the profile, so it must run after fillFromRegistry has written them. The
 * columns go in a single edit.
 */
function copyToCard(mcId: number, columns: ProfileColumn[]) {
  const facts = factsOf(getCompanyProfile(mcId));
  return editCard(
    mcId,
    columns.map((column) => ({ kind: 'set', path: PROFILE_PATH[column], value: facts[column] })),
  );
}

async function takeFromRegister(mcId: number, chosen: unknown) {
  assertCan(mcId, 'docs.add');
  // An empty list stays a list and means that nothing was chosen. Anything that is not a list
  // becomes undefined, and the register then fills what it may by itself.
  const fields = Array.isArray(chosen) ? texts(chosen).slice(0, MAX_CHOSEN_FIELDS) : undefined;
  const fill = fillFromRegistry(mcId, await latestCheck(mcId), { fields });
  if (fill.changed.length > 0) {
    const goesToCard = fields && cardMode(mcId) !== 'legacy';
    // Chosen facts are awaited, so the reply comes after the attempt to put them on the card. The
    // other case is pushed in the background and does not hold up the reply.
    if (goesToCard) await attempt('[company] the register’s facts for the card', () => copyToCard(mcId, fill.changed));
    else background('[company] profile push', () => pushCompanyProfile(mcId));
  }
  return { profile: getCompanyProfile(mcId), ...fill };
}

export const companyProfileOperations = {
  companyProfileGet: perCompany((_sender: Sender, id: number) => ({
    profile: mayStillRead(idOf(id), 'member') ? getCompanyProfile(idOf(id)) : blankProfile(idOf(id)),
    documents: datedPapers(idOf(id)),
  })),
  /** `opened` is the fact as the person was shown it. */
  companyProfileSetField: perCompany(
    (_sender: Sender, id: number, field: string, value: string | null, opened?: string | null) =>
      setField(idOf(id), text(field), value, opened),
  ),
  companyProfileSeedHolder: perCompany((_sender: Sender, id: number, identity: HolderFacts) => {
    assertRole(idOf(id), 'docs.add');
    return { changed: seedFromHolderIdentity(idOf(id), identity) };
  }),
  companyProfileEnrich: perCompany((_sender: Sender, id: number) => enrich(idOf(id))),
  companyProfileFromRegistry: perCompany((_sender: Sender, id: number, fields?: string[] | null) =>
    takeFromRegister(idOf(id), fields),
  ),
  companyRegisterDiff: perCompany((_sender: Sender, id: number, options?: { local?: boolean }) =>
    compareWithRegister(idOf(id), record(options).local === true),
  ),
  companyProfilePull: perCompany((_sender: Sender, id: number) => pullCompanyProfile(idOf(id))),
  companyProfilePush: perCompany((_sender: Sender, id: number) => pushCompanyProfile(idOf(id))),
  companyDocumentAdd: perCompany(async (sender: Sender, id: number, filePath?: string | null) => {
    assertCan(idOf(id), 'docs.add');
    // A blank path opens the picker. If that gives no path either, the operation answers null and
    // adds nothing.
    const path = text(filePath) || (await choosePaper(sender, 'Add a company document'));
    return path ? addCompanyDocument(idOf(id), path) : null;
  }),
  companyDocumentRemove: perCompany((_sender: Sender, id: number, ref: string) => {
    assertCan(idOf(id), 'docs.add');
    removeCompanyDocument(idOf(id), text(ref));
    return { ok: true };
  }),
} satisfies Operations;
