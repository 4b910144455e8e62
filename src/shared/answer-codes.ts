/** The answer codes that any call to the network service can get. Each feature keeps its own family itself. */
export const ANSWER_CODES = {
  wrongPassword: 2001,
  challengeExpired: 2016,
  sessionExpired: 2090,
  badSignature: 2091,
  clockSkew: 2092,
  deviceRevoked: 2093,
  notAMember: 2094,
  roleRefused: 2095,
  stepUpNeeded: 2096,
  tokenReplaced: 2097,
  aisNotRecorded: 2133,
  notAnAdministrator: 2150,
  wrongStepUpCode: 2151,
  tooManyStepUpCodes: 2152,
  unknownCompanyKind: 2842,
} as const;
