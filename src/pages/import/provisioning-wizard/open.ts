import { navigate } from '#pages/navigation/routes';

/** Opens the wizard for a yacht on one kind of list. */
export function openProvImport({ mcId }: { mcId: number }, what = 'catalogue'): void {
  navigate({ mcId: null, module: 'import', params: { kind: 'provisioning', what, mc: String(mcId) } });
}
