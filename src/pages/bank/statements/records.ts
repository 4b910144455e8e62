import type { IssuedDocument } from '#core/archive/statements';
import type { AccountHolder, StatementAccount } from '#core/statements/records';
import type { Content } from '#pages/kit/el';
import type { Surface } from '#pages/kit/surfaces';
import type { RouteParams } from '#pages/navigation/routes';
import type { StoredDay } from '#shared/bank-records';
import type { ManagedClient } from '#shared/managed-client';
import type { DocumentKind } from './documents';
import type { Period } from './periods';

/** One of the company's banks, with all that this computer holds of it. */
export interface StatementBank {
  mc: Pick<ManagedClient, 'id' | 'label' | 'bank_kind'>;
  name: string;
  /** How many movements there are; they are read when a document lists them. */
  days: readonly StoredDay[];
  accounts: readonly StatementAccount[];
  /** When the bank last answered. */
  bankAt: string | null;
  /** Whether it was paid from since. */
  paidSince: boolean;
}

/** What was read when the module opened. */
export interface StatementFacts {
  companyId: number;
  companyLabel: string;
  holder: AccountHolder;
  /** The primary first. */
  banks: readonly StatementBank[];
  mayIssue: boolean;
}

export type CompanyTab = 'bank' | 'reconcile' | 'company' | 'tax';

/** The open module: what its screens share, and the ways from one to another. */
export interface Desk {
  readonly facts: StatementFacts;
  readonly surface: Surface;
  /** Null when the list could not be read. */
  issued: readonly IssuedDocument[] | null;
  /** The document that was issued last from here. */
  freshHash: string | null;
  /** The bank chosen last, on which the next document starts. */
  bankId: number;
  /** Draws the question on screen again; null while none is asked. */
  redraw: (() => void) | null;
  show(subtitle: string | null, content: Content, onEscape?: () => unknown): void;
  loadIssued(): Promise<void>;
  home(): Promise<void>;
  start(kind: DocumentKind, period?: Period): void;
  openTab(tab: CompanyTab, params?: RouteParams): void;
}
