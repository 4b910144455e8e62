/** Identity and company checks, as the network service reports them. Any field may be missing. */

/** The register's own record of a company. */
export interface RegisterCompany {
  name?: string | null;
  registration_number?: string | null;
  /** The legal form. */
  type?: string | null;
  registry_status?: string | null;
  incorporated?: string | null;
  address?: string | null;
  country?: string | null;
  tax_number?: string | null;
}

export interface Officer {
  name?: string | null;
  role?: string | null;
  nationality?: string | null;
  since?: string | null;
  /** In percent. */
  share?: number | null;
}

export interface RegisterQuery {
  country?: string;
  name?: string;
  registration_number?: string;
}

export interface RegisterCandidate {
  id?: string;
  name?: string | null;
  registration_number?: string | null;
  type?: string | null;
  status?: string | null;
}

/** A match on a sanctions, PEP or watch list. */
export interface ScreeningHit {
  caption?: string | null;
  kinds?: string[];
  match_score?: number | null;
  review?: string | null;
}

export interface VerificationSummary {
  company?: RegisterCompany | null;
  checks?: { check?: string; status?: string }[];
  people?: Officer[];
  person?: { name?: string | null; document?: string | null; country?: string | null } | null;
  aml_hits?: number;
  hits?: ScreeningHit[];
  query?: RegisterQuery;
  candidates?: RegisterCandidate[];
}

export interface Verification {
  id?: number;
  /** `kyc`, `kyb`, `registry`, `registry_search` or `aml`. */
  kind?: string;
  /** `approved`, `declined` or `expired`; anything else is still waiting. */
  state?: string;
  /** The provider's own word. */
  status?: string;
  requested_at?: string | null;
  requested_by?: string | null;
  decided_at?: string | null;
  /** Where the check is done, while it is open. */
  url?: string | null;
  sent_to?: string | null;
  summary?: VerificationSummary | null;
}

export interface VerificationList {
  /** Which checks the maker has set the provider up for. */
  configured?: { kyc?: boolean; kyb?: boolean; aml?: boolean; registry?: boolean };
  kyb?: Verification | null;
  registry?: Verification | null;
  search?: Verification | null;
  screenings?: Verification[];
  people?: { person_uid?: string; kyc?: Verification | null; aml?: Verification | null }[];
}

export interface OwnCheck {
  configured?: { kyc?: boolean };
  kyc?: Verification | null;
}

/** Read the data as the operation says: `list` gives a list, `me` the person's own check, and the others one check. */
export type VerificationData = Verification & VerificationList & OwnCheck;

export type VerificationAnswer =
  { ok: true; data: VerificationData | null } | { ok: false; error: string; code: number | null };

export type VerificationOp =
  'list' | 'kyb' | 'kyc' | 'me' | 'kycMe' | 'refresh' | 'registrySearch' | 'registrySelect' | 'aml';
