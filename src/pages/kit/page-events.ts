/** What the parts of one page tell each other, with the detail of each event. */
export interface PageEvents {
  'quendrill:message': { text: string; tone: 'info' | 'error' };
  /** With a day, its ledger shows the movements of that day alone. */
  'quendrill:open-bank': { managedClientId: number; day?: string };
  /** The bank picked in Banking's chips row; null for all of the company's banks. */
  'quendrill:bank-filtered': { company: number; bank: number | null };
  /** The bank on screen answers in time again. */
  'quendrill:bank-live': { managedClientId: number };
  'quendrill:payment-executed': {
    managedClientId: number;
    amount: number;
    currency: string;
    bankTransferId: string | number | null;
  };
  'quendrill:settings-changed': undefined;
  'quendrill:ledger-changed': { managedClientId: number };
  /** Asks the Bank tab to show that bank and refresh it, or to open its sign-in. */
  'quendrill:bank-sign-in': { managedClientId: number; refresh: boolean };
  'quendrill:payments-changed': { managedClientId: number };
  /** A company's facts have changed, by the view `src`. */
  'quendrill:company-changed': { mcId: number; src: Element | null };
  'tc:roster-changed': undefined;
}

type DetailOf<Name extends keyof PageEvents> = PageEvents[Name] extends undefined ? [] : [detail: PageEvents[Name]];

export function raisePageEvent<Name extends keyof PageEvents>(name: Name, ...[detail]: DetailOf<Name>): void {
  window.dispatchEvent(new CustomEvent(name, { detail }));
}

/** Listens to a page event and answers the action that stops listening. */
export function onPageEvent<Name extends keyof PageEvents>(
  name: Name,
  listener: (detail: PageEvents[Name]) => void,
): () => void {
  const hear = (event: Event) => {
    if (event instanceof CustomEvent) listener(event.detail);
  };
  window.addEventListener(name, hear);
  return () => window.removeEventListener(name, hear);
}
