/** Two operations are tables in themselves, whose first argument names the call. These are each call's parameters. */
import type { PeopleOperation } from '#core/identity/people';
import type { PersonalCalls } from '#core/payments/personal/operations';

/**
 * The type demands an entry for each call, so a new one can't be left out. A name picks the sound
 * argument that `junkCalls` puts there; `merge` has the same name twice, so its sound call gives
 * one person for both.
 */
const PEOPLE: Record<PeopleOperation, string[]> = {
  list: ['companyUid'],
  invite: ['companyUid', 'invited'],
  update: ['membershipUid', 'seat'],
  move: ['membershipUid', 'companyUid'],
  end: ['membershipUid'],
  attachEmail: ['companyUid', 'personUid', 'address'],
  merge: ['personUid', 'personUid'],
  requestDeletion: ['reason', 'who'],
  addMyEmail: ['address'],
  confirmMyEmail: ['address', 'code'],
  devices: [],
  signedInOn: [],
  revokeDevice: ['device'],
  revokeDeviceGroup: ['group'],
};

/**
 * An empty list still makes one call, with no arguments after the call's own name.
 */
const PERSONAL: Record<keyof PersonalCalls, string[]> = {
  home: [],
  open: ['currency'],
  summary: ['personalId'],
  access: ['personalId'],
  setTabs: ['personalId', 'on', 'off'],
  exportNow: ['personalId'],
  exportSave: ['personalId'],
  remove: ['personalId'],
  restore: ['personalId'],
  owedToMe: [],
  myCompanies: [],
};

/**
 * The keys are operation names as the bridge's table has them: `subTargetsOf` looks a target up
 * here and makes `personalCall.open` and the like of it.
 */
export const SUB_OPERATIONS: Record<string, Record<string, string[]>> = { peopleCall: PEOPLE, personalCall: PERSONAL };
