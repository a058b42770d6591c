/** A request that the extension answers with a list of options. */
export interface ExtensionLookupDescriptor {
  request: string
  noun: string
  plural?: string
}

export interface ExtensionFormField {
  key: string
  label: string
  description?: string
  type: 'string' | 'number' | 'boolean' | 'enum' | 'lookup' | 'list' | 'group'
  required?: boolean
  default?: unknown
  /** Pages only get to know whether a secret is set. */
  secret?: boolean
  options?: { value: string; label: string }[]
  lookup?: ExtensionLookupDescriptor
  multiple?: boolean
  item?: ExtensionFormField[]
  max?: number
  fields?: ExtensionFormField[]
}

export interface ExtensionAccount {
  id: string
  label: string
}
/** Links a project to an object of the provider, such as a job. */
export interface ExtensionProjectLink {
  linkId: string
  projectId: string
  accountId: string
  externalId: string
  label: string | null
}

export interface ExtensionConfig {
  /** The values by scope, which is "global" or an account's id, and by field. */
  values: Record<string, Record<string, unknown>>
  accounts: ExtensionAccount[]
  links: ExtensionProjectLink[]
}

/** Settings that are being edited. The backend holds them until they are saved. */
export interface ExtensionSettingsDraft {
  draftId: string
  schema: { global: ExtensionFormField[]; account: ExtensionFormField[] }
  config: ExtensionConfig & { secrets: Record<string, Record<string, boolean>> }
  projects: { id: string; name: string }[]
}
export interface ExtensionSetupDraft extends ExtensionSettingsDraft {
  /** Whether the setup can be completed. */
  ready: boolean
}

export interface ExtensionLookupItem {
  id: string
  label: string
  detail?: string
}

/** The edits of a draft with their arguments. */
export interface DraftEdits {
  stageValues: { scope: string; values: Record<string, unknown> }
  stageSecret: { scope: string; key: string; value: string }
  clearSecret: { scope: string; key: string }
  createAccount: { label: string }
  renameAccount: { accountId: string; label: string }
  removeAccount: { accountId: string }
  setLinks: { projectId: string; links: { accountId: string; externalId: string; label: string | null }[] }
}
export type DraftEditKind = keyof DraftEdits
export type ExtensionConfigAction =
  | { kind: 'begin' }
  | { kind: 'inspect' | 'commit' | 'abort'; draftId: string }
  | ({ draftId: string; kind: DraftEditKind } & Record<string, unknown>)
