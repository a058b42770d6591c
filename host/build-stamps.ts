interface BuildStamps {
  commit?: string
  /** ISO 8601. */
  buildDate?: string
  channel?: string
  /** The project's own page. */
  homepage?: string
  /** Where releases of this channel are told of. */
  updateUrl?: string
}
declare const BUILD_STAMPS: BuildStamps

/** Written in by the build; a test runs without. */
export const buildStamps: BuildStamps = typeof BUILD_STAMPS === 'undefined' ? {} : BUILD_STAMPS
