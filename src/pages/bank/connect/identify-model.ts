/** What follows from the network service's answer to whose bank account this is. */

import type { NamedCompany } from '#core/bank/ownership/offer';
import { SERVICE_NAME } from '#shared/addresses';
import { joinWords } from '#shared/text';

/**
 * Only what the sheet shows or sends back: the uid identifies the company when the bank is
 * attached, the name goes into the words, and the assurance is worded by `assuranceWords`.
 */
export type Match = Pick<NamedCompany, 'uid' | 'name' | 'assurance'>;

/**
 * `offered` alone decides the plan, together with `hint`. `cannotHold` and `inReview` never become
 * choices; they only change the words. `status` counts only when `offered` is empty, since a match
 * supplies its own title and body.
 */
export interface BankIdentifyOffer {
  status: 'found' | 'review' | 'none' | 'unknown';
  offered: readonly Match[];
  /**
   * The uid chosen when the sheet opens. For a bank that is not pending, it must also equal the
   * planned company before that company is attached without a question.
   */
  preselect: string | null;
  cannotHold: readonly Match[];
  inReview: readonly Match[];
  reasons: readonly string[];
  supportEmail: string;
  /** The uid of the company that the person started from. */
  hint?: string | null;
  /** The bank was added first, and goes again unless a company takes it. */
  pending?: boolean;
}

/** "switch" is a single match that is not the company that the person started from. */
export type IdentifyPlan = { kind: 'attach' | 'switch'; company: Match } | { kind: 'choose' } | { kind: 'none' };

interface Words {
  title: string;
  body: string;
}

/**
 * The company that the person started from wins, even among several matches. With A and B offered,
 * hint B attaches B, while hint C leaves a choice. With only A offered, hint C gives a switch to
 * A, and no hint attaches A.
 */
export function identifyPlan({ offered, hint }: BankIdentifyOffer): IdentifyPlan {
  const [first] = offered;
  if (!first) return { kind: 'none' };
  // A null or absent hint equals no uid, so this finds nothing and the number of matches decides.
  const started = offered.find(({ uid }) => uid === hint);
  if (started) return { kind: 'attach', company: started };
  if (offered.length > 1) return { kind: 'choose' };
  return { kind: hint ? 'switch' : 'attach', company: first };
}

/**
 * `extra` holds one line for each company in `cannotHold` and `inReview`, whatever the title says,
 * so a match with A can still come with a note about B.
 */
export function identifyWords(offer: BankIdentifyOffer, bank: string): Words & { extra: string[] } {
  const { cannotHold, inReview, supportEmail } = offer;
  const extra = [
    ...cannotHold.map(
      ({ name }) => `This is ${name}’s bank account. Your role there doesn’t let you connect banks — ask a manager.`,
    ),
    ...inReview.map(
      ({ name }) =>
        `Tolvik needs to confirm this account belongs to ${name} — Tolvik has been told; write to ${supportEmail} if it is urgent.`,
    ),
  ];
  // The wording for no match is built only when `matchWords` answers null, that is, when nothing
  // was offered.
  return { ...(matchWords(offer, bank) ?? noMatchWords(offer, bank)), extra };
}

/**
 * Names every offered company in the body, but in the title only when there is exactly one, as the
 * title then says whose account it is.
 */
function matchWords({ offered }: BankIdentifyOffer, bank: string): Words | null {
  if (offered.length === 0) return null;
  const names = joinWords(offered.map(({ name }) => name));
  const matched = `${SERVICE_NAME} matched the account holder to ${names}`;
  if (offered.length === 1) {
    return {
      title: `This ${bank} account is ${names}’s`,
      body: `${matched}. Add the bank there to share its data with the company.`,
    };
  }
  return {
    title: `This ${bank} account belongs to one of your companies`,
    body: `${matched} — the same holder on ${SERVICE_NAME}. Choose where to add it.`,
  };
}

function noMatchWords(offer: BankIdentifyOffer, bank: string): Words {
  const { status, inReview, cannotHold, reasons, supportEmail, pending } = offer;
  // A pending bank is discarded when no company takes it, whereas one that was there before stays,
  // so the two need opposite promises.
  const fate = pending ? 'Nothing of it is kept on this Mac.' : 'It stays on this Mac only.';
  // A company in review outranks one in `cannotHold`: while confirmation is awaited, the title
  // must not name a holder. Either the status or a single entry in `inReview` is enough.
  if (status === 'review' || inReview.length > 0) {
    const next = pending ? ' Add the bank again once it is confirmed.' : '';
    return {
      title: 'Waiting for Tolvik to confirm whose bank account this is',
      body: `Nothing from this account goes to ${SERVICE_NAME} until Tolvik confirms it. ${fate}${next}`,
    };
  }
  // The title names only the first such company; `identifyWords` still adds a line for each of
  // them.
  if (cannotHold[0]) return { title: `This ${bank} account is ${cannotHold[0].name}’s`, body: fate };
  if (status === 'unknown') {
    return {
      title: `${bank} gave nothing to compare`,
      body: `Tolvik could not tell whose account this is: the bank did not give the holder’s name. Sign in again once the account shows its holder, or write to ${supportEmail}. ${fate}`,
    };
  }
  // What is left is a holder that matched none of the companies. `other_company` among the reasons
  // changes the advice, because the account is then connected elsewhere and has to be moved rather
  // than added.
  return {
    title: `None of your companies on ${SERVICE_NAME} is this account’s holder`,
    body: reasons.includes('other_company')
      ? `This bank account is already connected to another company on ${SERVICE_NAME}. Only Tolvik can move it — write to ${supportEmail}. ${fate}`
      : `${fate} If it should belong to one of your companies, write to ${supportEmail}.`,
  };
}

/** The words that take the place of `identifyWords`' title and body, where the plan has its own. */
export function planWords(plan: IdentifyPlan, offer: BankIdentifyOffer, bank: string): Words | null {
  // Only a switch has its own words while there is a match. Null means that the words from
  // `identifyWords` stand.
  if (plan.kind === 'switch') {
    const { name } = plan.company;
    return {
      title: `This bank belongs to ${name} — link it there?`,
      body: `${SERVICE_NAME} matched the ${bank} account holder to ${name}, which you also manage. The bank session stays open and the app moves to ${name}. No second bank login.`,
    };
  }
  const { pending, status, cannotHold, inReview, supportEmail } = offer;
  // All of these must hold: no match, a bank added first, a plain `none`, and no company in
  // `cannotHold` or `inReview`. With one company in review the sum is 1, so null is returned and
  // the waiting text stays.
  if (plan.kind !== 'none' || !pending || status !== 'none' || cannotHold.length + inReview.length > 0) return null;
  return {
    title: 'This bank account is held by a company you don’t manage',
    body: `Nothing of it is kept on this Mac or on ${SERVICE_NAME}. If it should be one of your companies, write to ${supportEmail}.`,
  };
}

/**
 * A value other than `strong` or `forced` is worded as a match by name, the weakest of the three
 * claims.
 */
export function assuranceWords({ assurance }: Match): string {
  if (assurance === 'strong') return 'Matched by the bank’s own details';
  return assurance === 'forced' ? 'Accepted by Tolvik' : 'Matched by the holder’s name';
}
