import { navigate } from '#pages/navigation/routes';

/** Opens the wizard on a yacht's catalogue. */
export function openProvImport({ mcId }: { mcId: number }): void {
  navigate({ mcId: null, module: 'import', params: { kind: 'provisioning', what: 'catalogue', mc: String(mcId) } });
}
