/** The issuer whose details statements and official documents print. */
import { readJsonFile, userDataPath } from '#core/base/files';
import { ISSUER_FIELDS, type NetworkIssuer, networkIssuer, parseIssuer } from '#core/ledger/company-rules';

export type IssuerDetails = Required<NetworkIssuer>;

/** The maker's own company. A deployment sets its registered details here. */
export const ISSUER_DEFAULTS: IssuerDetails = {
  legalName: 'Tolvik Ltd',
  registrationNumber: 'C 00000',
  address: '1 Example Wharf\nValletta VLT 0000\nMalta',
  regulator: '',
  bic: '',
  vatNumber: 'VAT MT00000000',
  website: '',
  supportEmail: '',
  supportPhone: '',
};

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
