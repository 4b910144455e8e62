/*
 * Gives each company kind its icon; the Record type makes a missing kind a type error.
 */
import { Building2, Layers, Ship, User } from 'lucide';
import type { Icon } from '#pages/kit/icon';
import type { CompanyKind } from '#shared/company-kind';

export const KIND_ICONS: Record<CompanyKind, Icon> = {
  vessel: Ship,
  shore: Building2,
  holding: Layers,
  personal: User,
};
