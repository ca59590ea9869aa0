export { brainstormBoardFile } from './map-file.ts'
export { brainstormController } from './brainstorm-controller.ts'
