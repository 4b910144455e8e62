import type { Operations, Sender } from '#bridge/operations';
import { assertCan, kindDenyReason } from '#core/identity/access';
import { NotAllowed } from '#core/identity/errors';
import { DEPARTMENTS } from '#shared/budget/heads';
import type { DepartmentId } from '#shared/company/people';
import { idOf, isOneOf } from '#shared/values';
import {
  accountProfile,
  allAccountProfiles,
  type FullAccountProfile,
  type ProfilePatch,
  setAccountProfile,
} from './account-profile';
import { suggestCompanyType } from './kind-suggestion';
import { overviewNeeds } from './overview/needs';
import { overviewSummary } from './overview/summary';
import { department, peopleMatrix } from './people-matrix';
import { memberCompany, NOT_MEMBER, refusal } from './rules/source';
import { seatsState } from './seats';
import { readBadges } from './seats/badges';

const PERSON_UID = /^[\da-f-]{36}$/i;

function withChangeRights(profile: FullAccountProfile) {
  const changeBlocked = kindDenyReason(profile.managedClientId);
  return { ...profile, mayChange: changeBlocked === null, changeBlocked };
}

function changeKind(mcId: number, patch: ProfilePatch): FullAccountProfile {
  const refusal = kindDenyReason(mcId);
  if (refusal) throw new NotAllowed(refusal);
  return setAccountProfile(mcId, patch);
}

export const companyOperations = {
  accountProfileGet: (_sender: Sender, id: number) => withChangeRights(accountProfile(idOf(id))),
  accountProfilesAll: () => allAccountProfiles(),
  accountProfileSet: (_sender: Sender, id: number, patch: ProfilePatch) =>
    withChangeRights(changeKind(idOf(id), patch)),
  accountProfileSuggest: (_sender: Sender, id: number) => {
    assertCan(idOf(id), 'docs.add');
    return suggestCompanyType(idOf(id), { force: true });
  },
  // TODO(vessel): the operation of the company's dashboard (dashboardSummary)

  overviewSummary: () => overviewSummary(),
  overviewNeeds: (_sender: Sender, id: number) => overviewNeeds(idOf(id)),

  seatsState: () => seatsState(),
  badges: async (_sender: Sender, force?: boolean) => {
    const { served, rows, at } = await readBadges(force === true);
    return { served, rows, at };
  },
  // TODO(approvals-inbox): the operations inbox and inboxDecide; a decision carried out forces readBadges in the background (inbox, decide)

  peopleMatrix: async (_sender: Sender, id: number) => {
    const company = memberCompany(id);
    return company === null ? NOT_MEMBER : peopleMatrix(company);
  },
  department: async (_sender: Sender, id: number, person: string, dept: DepartmentId | null, lead: boolean) => {
    const company = memberCompany(id);
    if (company === null) return NOT_MEMBER;
    if (typeof person !== 'string' || !PERSON_UID.test(person)) return refusal('Not a person');
    if (dept !== null && !isOneOf(dept, DEPARTMENTS)) return refusal('Not a department');
    return department(company, person, dept, lead === true);
  },
} satisfies Operations;
