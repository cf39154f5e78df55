import type { KivoApi } from '../../../shared/api.ts'

declare global {
  /** The bridge to the core. */
  var kivo: KivoApi
}
