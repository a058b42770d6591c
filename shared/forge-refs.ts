export type ForgeKind = 'github' | 'gitlab' | 'forgejo' | 'gitea' | 'bitbucket' | 'gitee' | 'azure-devops'

/** A code forge: its kind and, when it isn't the public one, its host. */
export interface ForgeRef {
  forge: ForgeKind
  instance: string
}
