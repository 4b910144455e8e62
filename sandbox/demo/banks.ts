/** Opens each demo company's bank at the portal, and keeps the papers that somebody has yet to bring to the app. */
import type { SampleFacts } from '#sandbox/model/samples/reading';
import { PORTAL_CODE } from '#sandbox/portal/records';
import type { Sandbox } from '#sandbox/sandbox';
import { localDay } from '#shared/days';
import { statementOf, writeBooks } from './books';
import { ACCOUNTS, CARDS, type DemoAccount } from './books/accounts';
import type { Book } from './books/book';
import type { DemoCompanyName } from './people';

/** The user name at the portal is the company's short name, such as "aurelia". */
export const BANK_PASSWORD = 'spring tide';

const REGISTRATION_NUMBERS: Partial<Record<DemoCompanyName, string>> = {
  aurelia: 'C 91427',
  boreas: 'C 96308',
  holding: 'C 78215',
  management: '794 315 283',
};

export interface Paperwork {
  company: DemoCompanyName;
  /** The bank's id of the payment; null for papers that are linked to none. */
  transferId: string | null;
  papers: SampleFacts[];
  note?: string;
}

export function demoPaperwork(sandbox: Sandbox): Paperwork[] {
  return sandbox.keep<Paperwork[]>('demo.paperwork', () => []);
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
