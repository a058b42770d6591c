interface BuildStamps {
  commit?: string
  /** In ISO 8601 format. */
  buildDate?: string
  channel?: string
  homepage?: string
  /** URL of this channel's release information. */
  updateUrl?: string
}
declare const BUILD_STAMPS: BuildStamps

/** Inserted by the build; empty in tests. */
export const buildStamps: BuildStamps = typeof BUILD_STAMPS === 'undefined' ? {} : BUILD_STAMPS
