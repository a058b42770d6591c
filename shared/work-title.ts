/** The merge of a task's work is proposed as “Merge task#1: …”. What is committed before that is the work itself. */
export const workTitle = (message: string): string => message.replace(/^Merge (?=task#\d+: )/, '')
