// The UI library's chat components need these types from a package that we don't use.
declare module 'ai' {
  export interface UIMessage {
    id: string
    role: 'system' | 'user' | 'assistant'
    parts: { type: string; [field: string]: unknown }[]
    [field: string]: unknown
  }
  export type ChatStatus = 'submitted' | 'streaming' | 'ready' | 'error'
  export const isToolUIPart: (part: unknown) => boolean
  export const isReasoningUIPart: (part: unknown) => boolean
  export const isTextUIPart: (part: unknown) => boolean
  export const isFileUIPart: (part: unknown) => boolean
  export const getToolName: (part: unknown) => string
}
