/** The made-up banks of the demo's suppliers, one for each country. Invoices print them and the portal looks them up. */

export interface Bank {
  bankName: string;
  bic: string;
  bankAddress: string;
  zipCode: string;
  city: string;
}

function bank(bankName: string, bic: string, bankAddress: string, zipCode: string, city: string): Bank {
  return { bankName, bic, bankAddress, zipCode, city };
}

/**
 * Keyed by the two letters that open an IBAN. A country without an entry still gets a bank, which
 * bankOf makes up from its code.
 */
const BANKS: Record<string, Bank> = {
  MT: bank('Harbour Bank of Malta', 'HRBRMTMT', '58 Triq ir-Repubblika', 'VLT 1117', 'Valletta'),
  FR: bank('Banque du Littoral', 'BLITFRPP', '24 avenue Jean Médecin', '06000', 'Nice'),
  IT: bank('Banca della Riviera', 'BRIVITMM', 'Via XX Settembre 41', '16121', 'Genova'),
  ES: bank('Banco Insular', 'BINSESMM', 'Avinguda Jaume III 18', '07012', 'Palma'),
  HR: bank('Dalmatinska banka', 'DALBHR22', 'Domovinskog rata 61', '21000', 'Split'),
  DE: bank('Elbhandelsbank', 'ELBHDEHH', 'Neuer Wall 72', '20354', 'Hamburg'),
  GB: bank('Northgate Bank', 'NRTHGB2L', '14 Cornhill', 'EC3V 3ND', 'London'),
  LT: bank('Baltijos bankas', 'BALTLT22', 'Gedimino pr. 12', '01103', 'Vilnius'),
};

const MAKERS_BANK = bank('Tolvik', 'TLVKMTMT', '7 Triq il-Forn', 'VLT 1452', 'Valletta');
const COUNTRY_NAMES = new Intl.DisplayNames('en', { type: 'region' });

export function bankOf(iban: string): Bank {
  // Tested before the table, because these IBANs begin with MT too and would otherwise get Harbour
  // Bank of Malta.
  if (/^MT\d\dTLVK/.test(iban)) return MAKERS_BANK;
  const code = iban.slice(0, 2);
  // An IBAN from PT gives Merchants Bank Portugal with the BIC MRCHPT22. The lookup runs for
  // listed countries as well, and throws a RangeError when the text does not begin with something
  // shaped like a region code, as with an empty IBAN.
  const country = COUNTRY_NAMES.of(code) ?? code;
  return BANKS[code] ?? bank(`Merchants Bank ${country}`, `MRCH${code}22`, '1 Market Square', '1000', country);
}

/** What an invoice says about where to pay. */
export function accountAt(iban: string): { iban: string; bic: string; bankName: string } {
  const { bic, bankName } = bankOf(iban);
  return { iban, bic, bankName };
}
