export { createActionContext, type ActionContext } from './action-context.ts'
export { createAutomationsSubject } from './subject.ts'
