import type { Operations, Sender } from '#bridge/operations';
import { kindDenyReason } from '#core/identity/access';
import { NotAllowed } from '#core/identity/errors';
import { idOf } from '#shared/values';
import {
  accountProfile,
  allAccountProfiles,
  type FullAccountProfile,
  type ProfilePatch,
  setAccountProfile,
} from './account-profile';
import { overviewNeeds } from './overview/needs';
import { overviewSummary } from './overview/summary';
import { seatsState } from './seats';
import { readBadges } from './seats/badges';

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
  // TODO(company): accountProfileSuggest demands docs.add, then asks the AI with `force` (suggestCompanyType)
  // TODO(company): the operations of the identity and company checks (verificationsCall, verificationOpen)
  // TODO(vessel): the operation of the company's dashboard (dashboardSummary)

  overviewSummary: () => overviewSummary(),
  overviewNeeds: (_sender: Sender, id: number) => overviewNeeds(idOf(id)),

  seatsState: () => seatsState(),
  badges: async (_sender: Sender, force?: boolean) => {
    const { served, rows, at } = await readBadges(force === true);
    return { served, rows, at };
  },
  // TODO(approvals-inbox): the operations inbox and inboxDecide; a decision carried out forces readBadges in the background (inbox, decide)
  // TODO(company): the operations of the rules and the people matrix (rules, cashRules, reserve, accounts, peopleMatrix, department)
} satisfies Operations;
