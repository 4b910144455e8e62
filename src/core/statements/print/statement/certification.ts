/** The words of a statement's closing page. */
import { plural } from '#shared/text';
import type { CashBookSection, StatementData, StatementMeta, StatementRequest, VerifyLink } from '../../records';
import { isCompany, issuerName, signed } from '../../vocabulary';
import { renderClosingPage } from '../closing-page';
import type { Html } from '../html';
import { cashClosing, periodWords } from '../vocabulary';

/**
 * The wording that differs between the three kinds of statement: company, cash book and plain
 * account.
 */
interface Certification {
  lead: string;
  /**
   * `renderVerificationPage` sets `sealed` between dashes in the middle of a sentence, so it must
   * stay a bare list without a capital or a full stop.
   */
  opening: string;
  /** What the signature seals. */
  sealed: string;
}

function scopeWords({ transactions, accounts }: StatementRequest): string {
  // A missing or empty account list drops the whole "across" clause, so the text never says
  // "across 0 accounts".
  const across = accounts?.length ? ` across ${plural(accounts.length, 'account')}` : '';
  return plural(transactions.length, 'transaction') + across;
}

function cashScopeWords(cashBook: CashBookSection, request: StatementRequest, meta: StatementMeta): string {
  const { boxName, book, currency, opening, closing, moves } = cashBook;
  const counted = request.transactions.length;
  // Void and waiting entries are lumped together as the moves that are not transactions. With 10
  // moves and 7 transactions the text adds "(and 3 void or waiting for approval, shown and not
  // counted)"; with no difference the remark is left out.
  const others = moves.length - counted;
  const uncounted = others > 0 ? ` (and ${others} void or waiting for approval, shown and not counted)` : '';
  // The label is lowered because it falls in the middle of a sentence here, whereas the cover and
  // the cash book table print it as it comes.
  const closingLabel = cashClosing(request, meta).label.toLowerCase();
  return `${plural(counted, 'entry', 'entries')}${uncounted} of the cash box “${boxName}” (${book}, ${currency}): opening balance ${signed(opening, currency)} ${currency}, ${closingLabel} ${signed(closing, currency)} ${currency}`;
}

function certificationOf(request: StatementRequest, meta: StatementMeta): Certification {
  const issuer = issuerName(meta.issuer);
  const holder = request.accountHolder?.name;
  const period = periodWords(request);
  // The company case is tested first and returns, so its wording applies even if the request also
  // carries a cash book. It speaks of compiling the banks' records, and therefore does not use the
  // "system of record" sentence that the other two kinds share.
  if (isCompany(request)) {
    const banks = request.banks?.length ? ` (${request.banks.join(', ')})` : '';
    return {
      lead: `Company statement compiled by ${issuer} from the banks’ records`,
      opening: `This statement was compiled on ${meta.issuedAt} by ${issuer} for ${holder || 'the company'}, covering ${period}, from the records of the company’s banks${banks} as each bank reported them. It comprises ${scopeWords(request)}. Each bank remains the issuer of its own records; this statement brings them together and does not replace them.`,
      sealed:
        'issuer, company, its banks, period, reference, counts, the per-currency totals (money moved between the company’s own banks left out) and closing balances below',
    };
  }
  // The first sentence of both remaining kinds, each of which adds its own scope after it. An
  // absent or empty holder name falls back to a generic phrase.
  const generated = `This statement was generated on ${meta.issuedAt} from ${issuer}’s system of record for ${holder || 'the account holder'}, covering ${period}.`;
  if (request.cashBook) {
    return {
      lead: `Cash book statement issued by ${issuer}`,
      opening: `${generated} It comprises ${cashScopeWords(request.cashBook, request, meta)}.`,
      sealed:
        'issuer, account holder, cash box, period, reference, the number of entries, the money in and out, and the opening and closing balances above',
    };
  }
  return {
    lead: `Official account statement issued by ${issuer}`,
    opening: `${generated} It comprises ${scopeWords(request)} and reflects the transactions recorded for the account holder over that period.`,
    sealed: 'issuer, account holder, period, reference, counts and the per-currency totals and closing balances below',
  };
}

export function renderVerificationPage(
  meta: StatementMeta,
  request: StatementRequest,
  data: StatementData,
  verify: VerifyLink,
  docSentence: string | null,
): Promise<Html> {
  const issuer = issuerName(meta.issuer);
  const { lead, opening, sealed } = certificationOf(request, meta);
  // The signed wording names the key and lists what the seal covers. The unsigned wording leaves
  // `sealed` unused and says outright that the fingerprint is not a signature, so the printed
  // claim follows `verify.signed`.
  const signature = verify.signed
    ? `This statement is digitally signed with ${issuer}’s Ed25519 key (id ${verify.keyId}). Scanning the code verifies the signature against ${issuer}’s published public key and shows the sealed summary — ${sealed} — for you to confirm against this statement. The fingerprint below is a digest of the full statement that ${issuer} can confirm on request, quoting the reference.`
    : `A digital signature could not be generated for this statement, so verification is limited to the fingerprint below — a digest of the statement data that ${issuer} can confirm on request, quoting the reference. This is not a cryptographic signature.`;
  // The order is what the statement covers, how it is documented, then how to verify it.
  // `docSentence` may be null, and the null is passed on to `renderClosingPage`.
  const paragraphs = [opening, docSentence, signature];
  return renderClosingPage(meta, data, verify, { title: 'Statement certification', lead, paragraphs });
}
