export {
  startMakerServer,
  type Answering,
  type MakerServer,
  type ServedRequest,
} from './fixtures/maker-server.ts';
