/** Opens each demo company's bank at the portal, and keeps the papers that somebody has yet to bring to the app. */
import { REGISTRATION_NUMBERS } from '#sandbox/model/samples/parties';
import type { SampleFacts } from '#sandbox/model/samples/reading';
import { PORTAL_CODE } from '#sandbox/portal/records';
import type { Sandbox } from '#sandbox/sandbox';
import { addDays, localDay } from '#shared/days';
import { statementOf, writeBooks } from './books';
import { ACCOUNTS, CARDS, type DemoAccount } from './books/accounts';
import { Book, timeOf } from './books/book';
import type { DemoCompanyName } from './people';

/** The user name at the portal is the company's short name, such as "aurelia". */
export const BANK_PASSWORD = 'spring tide';

export interface Paperwork {
  company: DemoCompanyName;
  /** The portal's id of the payment; null for papers that are linked to none, or to a payment at another bank. */
  transferId: string | null;
  /** The payment is at Revolut or Wise, where its amount and the paper's date find it. */
  isElsewhere?: boolean;
  papers: SampleFacts[];
  note?: string;
}

export function demoPaperwork(sandbox: Sandbox): Paperwork[] {
  return sandbox.keep<Paperwork[]>('demo.paperwork', () => []);
}

/** Keeps the paper of a payment that was made at another bank on the paper's date. */
export function keepPaperOf(sandbox: Sandbox, company: DemoCompanyName, write: (book: Book) => SampleFacts): void {
  demoPaperwork(sandbox).push({ company, transferId: null, isElsewhere: true, papers: [write(new Book(company))] });
}

/** Some time of that working day, which differs from bank to bank. */
export function momentAgo(days: number, bank: string): string {
  const date = addDays(localDay(), -days);
  return `${date}T${timeOf(date, bank)}:00.000Z`;
}

function openBank(sandbox: Sandbox, book: Book): void {
  const { company, party } = book;
  const holder = sandbox.portal.addHolder({
    username: company,
    password: BANK_PASSWORD,
    profile: {
      companyName: party.name,
      registrationNumber: REGISTRATION_NUMBERS[company],
      vatNumber: party.vatId ?? undefined,
      address: party.address ?? undefined,
    },
  });
  const paperwork = demoPaperwork(sandbox);
  for (const account of Object.values<DemoAccount>(ACCOUNTS[company])) {
    const { reserve: _reserve, ...details } = account;
    const { rows, balance } = statementOf(book, account);
    holder.addAccount({ ...details, amount: balance });
    for (const { papers = [], note, ...row } of rows) {
      const id = holder.nextId();
      holder.addRows([{ ...row, id }]);
      if (papers.length > 0 || note) paperwork.push({ company, transferId: String(id), papers, note });
    }
  }
  for (const card of Object.values(CARDS[company])) holder.addCard(card);
  for (const paper of book.loosePapers) paperwork.push({ company, transferId: null, papers: [paper] });
}

export function seedBanks(sandbox: Sandbox): string[] {
  const books = writeBooks(localDay());
  for (const book of Object.values(books)) openBank(sandbox, book);
  return [
    `At the bank the user names are ${Object.keys(books).join(', ')};`,
    `  the password is "${BANK_PASSWORD}" and the code ${PORTAL_CODE}.`,
  ];
}
