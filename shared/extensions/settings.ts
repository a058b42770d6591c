/** Names a question that the extension itself answers with a list of options. */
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
  /** Of a text: only whether it is set is ever told. */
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
/** Ties a project to something that the provider knows, such as a job. */
export interface ExtensionProjectLink {
  linkId: string
  projectId: string
  accountId: string
  externalId: string
  label: string | null
}

export interface ExtensionConfig {
  /** By scope, "global" or an account's id, and by field. */
  values: Record<string, Record<string, unknown>>
  accounts: ExtensionAccount[]
  links: ExtensionProjectLink[]
}

/** Settings that are being edited; the backend holds them until they are saved. */
export interface ExtensionSettingsDraft {
  draftId: string
  schema: { global: ExtensionFormField[]; account: ExtensionFormField[] }
  config: ExtensionConfig & { secrets: Record<string, Record<string, boolean>> }
  projects: { id: string; name: string }[]
}
export interface ExtensionSetupDraft extends ExtensionSettingsDraft {
  /** Whether the setup can be finished. */
  ready: boolean
}

export interface ExtensionLookupItem {
  id: string
  label: string
  detail?: string
}

/** What can be done to a draft, with what each needs. */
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
