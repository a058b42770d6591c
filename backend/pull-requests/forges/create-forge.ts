import type { ForgeRef } from '@shared/forge-refs.ts'
import type { Forge } from './forge.ts'
import { createAzureDevOps } from './azure-devops/azure-devops.ts'
import { createBitbucket } from './bitbucket/bitbucket.ts'
import { createGitea } from './gitea/gitea.ts'
import { createGitee } from './gitee/gitee.ts'
import { createGitHub } from './github/github.ts'
import { createGitLab } from './gitlab/gitlab.ts'

export interface Login {
  token: string
  /** User name or organization, for forges that need it in addition to the token. */
  username?: string
}

export function createForge(origin: ForgeRef, { token, username }: Login): Forge {
  switch (origin.forge) {
    case 'github':
      return createGitHub(origin, token)
    case 'gitlab':
      return createGitLab(origin, token)
    case 'gitea':
    case 'forgejo':
      return createGitea(origin, token)
    case 'bitbucket':
      return createBitbucket(origin, token, username)
    case 'gitee':
      return createGitee(origin, token)
    case 'azure-devops':
      return createAzureDevOps(origin, token, username)
  }
}
