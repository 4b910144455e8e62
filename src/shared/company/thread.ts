/** Notes to a company as a whole are kept as if they were on a transaction of this name. */
export const COMPANY_THREAD = 'company';
