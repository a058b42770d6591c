export interface ClientToolSpec {
  /** Begins with "get_", "list_" or "search_" only if the tool changes nothing. The page then runs it without reserving the call. */
  name: string
  description: string
  /** JSON Schema of each argument. */
  properties?: Readonly<Record<string, object>>
  required?: readonly string[]
}

export const TEXT = { type: 'string' } as const
export const TEXTS = { type: 'array', items: TEXT } as const
export const NUMBER = { type: 'integer' } as const
export const FLAG = { type: 'boolean' } as const
export const ANY = { description: 'Any JSON value.' } as const
export const DIRECTION = { type: 'string', enum: ['left', 'right', 'up', 'down'] } as const
export const PLACEMENT = { type: 'string', enum: ['active_tab', 'dedicated_tab'] } as const

/** Without a pane id, the focused pane is used. */
export const PANE_INPUT = { properties: { pane_id: TEXT, tab_id: TEXT } } as const
export const TASK = {
  properties: { project_id: TEXT, number: NUMBER },
  required: ['project_id', 'number'],
} as const
export const ENV = {
  properties: { project_id: TEXT, env_id: TEXT },
  required: ['project_id', 'env_id'],
} as const
