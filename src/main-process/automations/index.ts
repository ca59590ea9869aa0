export { createActionContext, type ActionContext } from './action-context.ts'
export { createScheduler, registerCronIpc } from './scheduler.ts'
