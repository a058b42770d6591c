/** All user-editable configuration: one flat record. */
export interface AppSettings {
  [key: string]: unknown
}
