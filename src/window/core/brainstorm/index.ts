export { brainstormBoardFile } from './board-file.ts'
export { brainstormController } from './brainstorm-controller.ts'
