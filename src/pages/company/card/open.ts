import { toastError } from '#pages/kit/toast';

/** Shows a company's card. It opens in a sheet, since not every company has a page that holds it. */
export function openCompanyCard(mcId: number): void {
  import('./sheet').then(({ openCompanyCardSheet }) => openCompanyCardSheet(mcId)).catch(toastError);
}
