/*
 * Runs git's recursive submodule update for a folder through `runInOwnTab`, with the environment
 * ID derived from that same folder's path.
 */
import { worktreeEnvId } from '@shared/project-envs.ts'
import { runInOwnTab } from './run-in-own-tab.ts'

export const FETCH_SUBMODULES = 'git submodule update --init --recursive'

export const fetchSubmodules = (
  store: Parameters<typeof runInOwnTab>[0],
  path: string,
): ReturnType<typeof runInOwnTab> =>
  runInOwnTab(store, {
    name: 'Fetch submodules',
    command: FETCH_SUBMODULES,
    cwd: path,
    envId: worktreeEnvId(path),
  })
