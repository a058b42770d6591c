import type { BackendCommands, CommandName } from '../contract/index.ts'
import type { COMMAND_RIGHTS } from './command-rights.ts'

/**
 * Commands of paired devices whose paths aren't checked here: the paths are only stored or come from the backend itself,
 * `read_skill` reads only skills, and the other commands have a check of their own.
 */
export const WITHOUT_PLACES = [
  'ensure_ai_session_view',
  'read_skill',
  'resolve_ai_runtime_notification',
  'respond_ai_client_tool',
  'save_settings',
  'save_ui_state',
] as const satisfies readonly CommandName[]

type ValueOf<T> = T[keyof T]
/**
 * Names of all fields in `T` that can contain any text. The depth is limited, because a layout contains further layouts without
 * end. All fields of a layout are found within the limit.
 */
type TextFields<T, Name extends string = never, Depth extends 0[] = []> = Depth['length'] extends 9
  ? never
  : T extends string
    ? string extends T
      ? Name
      : never
    : T extends readonly (infer One)[]
      ? TextFields<One, Name, [...Depth, 0]>
      : T extends object
        ? ValueOf<{
            [K in keyof T as string extends K ? never : K]-?: TextFields<T[K], K & string, [...Depth, 0]>
          }>
        : never
type Checked = Exclude<CommandName, (typeof WITHOUT_PLACES)[number]>
type TextField = ValueOf<{
  [N in Checked]: (typeof COMMAND_RIGHTS)[N] extends 'desktop'
    ? never
    : TextFields<BackendCommands[N]['payload']>
}>

/**
 * Text fields that aren't paths, and ids that need no check. `place` and `root` only select something that runs or is stored
 * already.
 */
type OtherField =
  | `${string}${'Id' | 'Ids' | 'Label' | 'Name' | 'Prompt' | 'Sha' | 'Text' | 'Title'}`
  | 'after'
  | 'allProjects'
  | 'args'
  | 'assignees'
  | 'attachments'
  | 'base'
  | 'baseRef'
  | 'before'
  | 'body'
  | 'branch'
  | 'branchRefs'
  | 'brief'
  | 'captureMode'
  | 'category'
  | 'checkKind'
  | 'choice'
  | 'collection'
  | 'command'
  | 'comment'
  | 'commitMessage'
  | 'content'
  | 'contentType'
  | 'correction'
  | 'cron'
  | 'currentInput'
  | 'currentValue'
  | 'currentWord'
  | 'cursor'
  | 'data'
  | 'dataBase64'
  | 'defaultValue'
  | 'description'
  | 'detail'
  | 'direction'
  | 'effort'
  | 'emoji'
  | 'error'
  | 'feedback'
  | 'field'
  | 'file'
  | 'fileListMode'
  | 'forge'
  | 'from'
  | 'head'
  | 'headRef'
  | 'icon'
  | 'id'
  | 'inReplyTo'
  | 'input'
  | 'instance'
  | 'key'
  | 'kind'
  | 'label'
  | 'labels'
  | 'markdown'
  | 'message'
  | 'mimeType'
  | 'mode'
  | 'model'
  | 'name'
  | 'nameHint'
  | 'names'
  | 'newLines'
  | 'news'
  | 'note'
  | 'objective'
  | 'oldLines'
  | 'only'
  | 'onto'
  | 'op'
  | 'over'
  | 'patterns'
  | 'permissionMode'
  | 'place'
  | 'plan'
  | 'prefix'
  | 'program'
  | 'prompt'
  | 'provider'
  | 'pullRequestTab'
  | 'purpose'
  | 'query'
  | 'raw'
  | 'rawInput'
  | 'recentOutput'
  | 'remote'
  | 'rev'
  | 'reviewers'
  | 'root'
  | 'runtimeKey'
  | 'runtimeKeys'
  | 'scope'
  | 'seen'
  | 'selected'
  | 'sessionKey'
  | 'severity'
  | 'sha'
  | 'size'
  | 'source'
  | 'sourceHandle'
  | 'sourceUrl'
  | 'speed'
  | 'startPoint'
  | 'startedBy'
  | 'status'
  | 'summary'
  | 'target'
  | 'targetBranch'
  | 'term'
  | 'terminalFoldedBlocks'
  | 'text'
  | 'thread'
  | 'threadPrefix'
  | 'threadTabs'
  | 'title'
  | 'titleOverride'
  | 'to'
  | 'toolContent'
  | 'toolKind'
  | 'trailer'
  | 'type'
  | 'unavailableNodeTypes'
  | 'updatedAt'
  | 'url'
  | 'value'
  | 'warmupKey'

export type PlaceKind = 'folder' | 'file' | 'worktree' | 'project'
/**
 * Fields of commands that give access to files on this computer: by a folder's path, a file's path (usually relative to a folder in
 * another field), or the id of a worktree or project. Paired devices may only use folders that are open to them. The type check
 * fails if a command gets a text field that is listed neither here nor in `OtherField`.
 */
export const PLACE_FIELDS = {
  assignedCwds: 'folder',
  checkoutPath: 'folder',
  cwd: 'folder',
  envId: 'worktree',
  envRootPath: 'folder',
  parentDir: 'folder',
  path: 'file',
  paths: 'file',
  previousPath: 'file',
  projectCwd: 'folder',
  projectId: 'project',
  projectRoot: 'folder',
  projectRootPath: 'folder',
  roots: 'folder',
  worktreePath: 'folder',
  worktreePaths: 'folder',
} as const satisfies Record<Exclude<TextField, OtherField> | 'envId' | 'projectId', PlaceKind>
