/** The issuer whose details statements and official documents print. */
import { readJsonFile, userDataPath, writeFileAtomic } from '#core/base/files';
import { record, textOrNull } from '#shared/values';

export const ISSUER_FIELDS = [
  'legalName',
  'registrationNumber',
  'address',
  'regulator',
  'bic',
  'vatNumber',
  'website',
  'supportEmail',
  'supportPhone',
] as const;

/** The maker's details as statements print them. */
export type NetworkIssuer = Partial<Record<(typeof ISSUER_FIELDS)[number], string>>;

const ISSUER_FILE = 'tolvik-issuer.json';

export type IssuerDetails = Required<NetworkIssuer>;

/** The maker's own company. A deployment sets its registered details here. */
export const ISSUER_DEFAULTS: IssuerDetails = {
  legalName: 'Tolvik Ltd',
  registrationNumber: 'C 00000',
  address: '1 Example Wharf\nValletta VLT 0000\nMalta',
  regulator: '',
  bic: '',
  vatNumber: 'MT00000000',
  website: '',
  supportEmail: '',
  supportPhone: '',
};

export function parseIssuer(raw: unknown): NetworkIssuer | null {
  const given = ISSUER_FIELDS.flatMap((field) => {
    const value = textOrNull(record(raw)[field]);
    return value === null ? [] : [[field, value]];
  });
  return given.length > 0 ? Object.fromEntries(given) : null;
}

export function saveIssuer(issuer: NetworkIssuer | null): void {
  if (issuer) writeFileAtomic(userDataPath(ISSUER_FILE), JSON.stringify(issuer, null, 2));
}

export function networkIssuer(): NetworkIssuer | null {
  return parseIssuer(readJsonFile(userDataPath(ISSUER_FILE)));
}

/** The two sources are never mixed. Only the network's may clear a default, and never the name. */
export function mergeIssuer(network: NetworkIssuer | null, local: NetworkIssuer): IssuerDetails {
  const issuer = { ...ISSUER_DEFAULTS };
  for (const field of ISSUER_FIELDS) {
    const value = (network ?? local)[field];
    const mayClear = network !== null && field !== 'legalName';
    if (value !== undefined && (mayClear || value.trim())) issuer[field] = value;
  }
  return issuer;
}

export function getIssuer(): IssuerDetails {
  return mergeIssuer(networkIssuer(), parseIssuer(readJsonFile(userDataPath('issuer.json'))) ?? {});
}
