/** What the parts of the account holder card share. */
import type { BridgeOperations } from '#bridge/page-bridge';
import type { CompanyProfile } from '#core/company/profile/facts';
import type { ProfileColumn } from '#shared/company/card/paths';
import type { VerificationList } from '#shared/company/verification';
import type { Flow } from './model';

export type ComparedLine = Awaited<ReturnType<BridgeOperations['companyRegisterDiff']>>['lines'][number];

export interface HolderState {
  profile: CompanyProfile | null;
  lines: ComparedLine[];
  list: VerificationList | null;
  listError: { error: string; code: number | null } | null;
  isReading: boolean;
  isScreening: boolean;
  flow: Flow;
  polls: number;
  /** The search that the running one replaces. The list names it until the service has taken the new one. */
  replacedSearch: number | undefined;
  /** What is shown while the company is fetched. */
  fetching: string;
  /** Kept while it is open, so that a repaint loses nothing typed. */
  form: HTMLElement | null;
}

export interface Holder {
  companyId: number;
  state: HolderState;
  /** Whether the company's card holds the fact as verified. */
  lockedField(field: ProfileColumn): boolean;
  paint(): void;
  say(sentence: string): void;
  /** Tells the company's other views of a change, and reads the facts again. */
  changed(profile?: CompanyProfile): Promise<void>;
  readRegister(): Promise<void>;
  /** Reads the facts and the register again. */
  reread(): Promise<void>;
}
