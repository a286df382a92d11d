/*
 * Puts a simulated mill behind a byte stream that speaks the Carvera's framed protocol. Written
 * bytes are decoded into frames, which are handled as realtime characters, as command lines or as
 * parts of an upload, and answers go back as frames on the readable side. One client, one upload,
 * the stored files and the switchable faults are shared by all handlers. A file arrives packet by
 * packet at the mill's request, is checked against its MD5 and can then be played by its path.
 * Time passes through `step`, through the timer of `run`, or with each question for the status.
 */
import { CodedError, concatBytes, every, md5Hex } from '@zorlen/core';
import { createPushQueue } from '@zorlen/rpc';
import type { ByteStream } from '@zorlen/runtime/machines';
import { linearAxes, MILLIMETRES_PER_INCH, positionOf } from '@zorlen/runtime/machines/gcode';
import {
  carveraCommands,
  carveraFrameType,
  highestFeed,
  realtime,
  unescapeCarveraPath,
} from '../device-values.ts';
import {
  carveraText,
  createCarveraFrameDecoder,
  encodeCarveraFrame,
  type CarveraFrame,
} from '../link/frames.ts';
import { formatCarveraDiagnose, formatCarveraStatus, type CarveraStatus } from '../link/lines.ts';
import { SimulatedController } from './controller.ts';

export interface CarveraSimulatorOptions {
  /** Stretches how long programs take. */
  readonly scale?: number;
  /** It reports lengths in inches. */
  readonly inches?: boolean;
  readonly model?: number;
  /** Lets so many milliseconds pass with each question for the status, in place of the real time. */
  readonly stepPerAsk?: number;
}

export type CarveraSimulator = ReturnType<typeof createCarveraSimulator>;

/**
 * The connection being served. Handlers answer through it with `client?.`, so that an answer is
 * simply dropped when nobody is connected.
 */
interface Client {
  readonly stream: ByteStream;
  send(type: number, payload?: Uint8Array | string): void;
  end(): void;
}

/**
 * A file on its way in. The sum and the number of packets are missing until their frames arrive,
 * and the chunks are kept without their sequence numbers.
 */
interface Upload {
  readonly path: string;
  md5?: string;
  packets?: number;
  /** The number of the packet that comes next, from 1. */
  next: number;
  readonly chunks: Uint8Array[];
}

const encoder = new TextEncoder();

/** A mill in software: it speaks to one client, and its time passes by `step`. */
export function createCarveraSimulator(options: CarveraSimulatorOptions = {}) {
  const { scale = 1, inches = false, model = 1, stepPerAsk } = options;
  const controller = new SimulatedController();
  const files = new Map<string, string>();
  // Faults to switch on from outside. The two that damage something are used up: `damagePacket` by
  // the next upload that is complete, `damageUpload` by the next one that passes its check. The
  // others last until they are switched off.
  const faults = {
    damageUpload: false,
    damagePacket: false,
    failPairing: false,
    isSilent: false,
    /** What is written to it gets lost. */
    isDeaf: false,
  };
  // The controller works in millimetres; lengths are divided by this just before they are
  // reported.
  const unit = inches ? MILLIMETRES_PER_INCH : 1;
  let client: Client | undefined;
  let upload: Upload | undefined;
  let isRunning = false;

  const say = (text: string) => client?.send(carveraFrameType.text, `${text}\r\n`);

  controller.onProbed = ({ x, y, z }, hasTouched) => {
    const place = [x, y, z].map((value) => (value / unit).toFixed(3)).join(',');
    say(`[PRB:${place}:${hasTouched ? 1 : 0}]`);
  };

  // Connects a client. If another one is being served, the new stream is returned all the same,
  // but its readable side ends at once and its writes fail.
  function open(): ByteStream {
    const said = createPushQueue<Uint8Array>();
    const decoder = createCarveraFrameDecoder();
    const opened: Client = {
      send(type, payload = '') {
        // Only the answers are lost; what the client sends is still carried out.
        if (faults.isSilent) return;
        const bytes = typeof payload === 'string' ? encoder.encode(payload) : payload;
        said.push(encodeCarveraFrame(type, bytes));
      },
      end() {
        // A stream that was refused, or that ended earlier, must not push out the client that is
        // served now.
        if (client === opened) client = undefined;
        said.close();
      },
      stream: {
        readable: said.iterable,
        async write(bytes) {
          if (client !== opened) {
            throw new CodedError(
              'CARVERA_SIMULATOR_CLOSED',
              'The mill serves another application.',
            );
          }
          // The write succeeds, so that the client notices nothing but the missing effect.
          if (faults.isDeaf) return;
          for (const frame of decoder.push(bytes)) onFrame(frame);
        },
        async close() {
          opened.end();
        },
      },
    };
    if (client) said.close();
    else client = opened;
    return opened.stream;
  }

  function onFrame({ type, payload }: CarveraFrame): void {
    if (type === carveraFrameType.realtime) {
      onRealtime(carveraText(payload));
    } else if (type === carveraFrameType.command) {
      // One frame may hold several commands, one on each line; blank lines are skipped.
      for (const line of carveraText(payload).split('\n')) {
        if (line.trim() !== '') onCommand(line.trim());
      }
    } else {
      onUpload(type, payload);
    }
  }

  function onRealtime(character: string): void {
    if (character === realtime.ask) {
      // Time passes before the answer is made, so that the status already shows it.
      if (stepPerAsk !== undefined) controller.step(stepPerAsk);
      client?.send(
        carveraFrameType.status,
        formatCarveraStatus(reported(), controller.playing ?? controller.lastPlayed),
      );
    } else if (character === realtime.stop) {
      // A stop also gives up an upload: packets that still arrive find none and are ignored.
      upload = undefined;
      controller.haltWith(1);
    } else if (character === '!') {
      controller.isHeld = true;
    } else if (character === '~') {
      controller.isHeld = false;
    }
  }

  /** The status in the units that the mill reports in. */
  function reported(): CarveraStatus {
    const { machine, work, tool, ...status } = controller.status;
    return {
      ...status,
      machine: positionOf((axis) => machine[axis] / unit),
      work: positionOf((axis) => work[axis] / unit),
      tool: { ...tool, lengthOffset: tool.lengthOffset / unit },
      model: { ...status.model, model, inches },
    };
  }

  // Looks the first word up among the commands, with the text up to the next space as its path.
  // What isn't found there is a jog if it begins with "$J ", and otherwise G-code for the
  // controller.
  function onCommand(line: string): void {
    const [word = '', argument = ''] = line.split(' ');
    const path = unescapeCarveraPath(argument);
    const command = commands[word];
    if (command) command(path);
    else if (line.startsWith('$J ')) jog(line.slice(3));
    else controller.run(line);
  }

  const commands: Readonly<Record<string, (path: string) => void>> = {
    [carveraCommands.version]: () => say('version = simulator-1'),
    [carveraCommands.modes]: () => say(`[G0 ${controller.activeOffset} G17 G21 G90 G94]`),
    [carveraCommands.offsets]() {
      const lines = [...controller.offsets].map(
        ([name, offset]) =>
          `[${name}:${linearAxes.map((axis) => (offset[axis] / unit).toFixed(4)).join(',')}]`,
      );
      say(lines.join('\r\n'));
    },
    [carveraCommands.diagnose]: () =>
      client?.send(carveraFrameType.diagnose, formatCarveraDiagnose(controller.diagnose)),
    [carveraCommands.home]: () => controller.home(),
    [carveraCommands.unlock]: () => void (controller.halt = undefined),
    // The connection is lost, as with a mill that starts anew, and the client has to open another.
    [carveraCommands.restart]() {
      controller.home();
      client?.end();
    },
    [carveraCommands.pause]() {
      // A program that is already suspended keeps its state.
      if (controller.player?.suspend === 'none') controller.player.suspend = 'wait';
    },
    [carveraCommands.resume]() {
      const { player } = controller;
      if (!player) return;
      player.suspend = 'none';
      // If a place was saved, the mill first goes back to it. These moves are put in front of the
      // queue, because the program's next tasks start from there. The place is then deleted, so
      // that the next resume doesn't return to it again.
      if (player.saved) {
        const { position } = controller;
        const back = controller.move(position, player.saved, { feed: highestFeed, source: 'file' });
        controller.queue.unshift(...back);
      }
      delete player.saved;
    },
    [carveraCommands.cancel]: () => controller.cancel(),
    [carveraCommands.pairProbe]() {
      if (!faults.failPairing) controller.probeVolts = 3.7;
      say(faults.failPairing ? 'PAIR FAIL' : 'PAIR SUCCESS');
    },
    [carveraCommands.clamp]() {
      // Has an effect only while the mill waits for a tool and holds none; the fitted tool then
      // counts as number 1.
      if (controller.isWaitingForTool && controller.tool < 0) controller.tool = 1;
    },
    [carveraCommands.measureTool]() {
      if (!controller.isWaitingForTool) {
        // This goes to the controller as G-code and not through `onCommand`, which would lead back
        // here without end.
        controller.run(carveraCommands.measureTool);
        return;
      }
      // The tool that somebody has just fitted, before anything that is queued.
      controller.isWaitingForTool = false;
      controller.queue.unshift({
        label: 'calibrate',
        duration: 2000,
        source: 'direct',
        atc: 3,
        finish() {
          controller.measureTool();
          controller.atc = undefined;
        },
      });
    },
    // Begins an upload and forgets an unfinished one. The mill leads from here on: it asks for the
    // MD5 first, and the answer to each request brings the next.
    upload(path) {
      upload = { path, next: 1, chunks: [] };
      client?.send(carveraFrameType.fileMd5);
    },
    play(path) {
      const text = files.get(path);
      if (text === undefined) say(`File not found: ${path}`);
      else if (controller.halt === undefined) controller.play(text, scale);
    },
  };

  // Moves one axis by a distance: "X-5 F600" takes X 5 mm down from where it is planned to be, so
  // that jogs sent quickly one after the other add up. Other text is ignored, as is a jog while a
  // program is loaded or the mill is halted.
  function jog(text: string): void {
    if (controller.player || controller.halt !== undefined) return;
    const [, axis, distance, feed] = /^([XYZ])(-?[\d.]+) F(\d+)$/.exec(text) ?? [];
    if (axis === undefined) return;
    const from = controller.plannedPosition;
    const to = positionOf((one) =>
      one.toUpperCase() === axis ? from[one] + Number(distance) : from[one],
    );
    controller.queue.push(...controller.move(from, to, { feed: Number(feed), source: 'direct' }));
  }

  // Takes the next part of the upload in the order MD5, number of packets, packets. Frames that
  // come without an upload are ignored.
  function onUpload(type: number, payload: Uint8Array): void {
    if (!upload) return;
    const view = new DataView(payload.buffer, payload.byteOffset, payload.byteLength);
    const askFor = (sequence: number): void => {
      // Sequence numbers are four bytes with the highest first, which is what DataView writes and
      // reads by default.
      const number = new Uint8Array(4);
      new DataView(number.buffer).setUint32(0, sequence);
      // A mill takes its time; a stop has to get in between.
      setImmediate(() => client?.send(carveraFrameType.fileData, number));
    };
    if (type === carveraFrameType.fileMd5) {
      upload.md5 = carveraText(payload);
      client?.send(carveraFrameType.fileView);
    } else if (type === carveraFrameType.fileView && payload.length >= 6) {
      upload.packets = view.getUint32(0);
      askFor(1);
    } else if (type === carveraFrameType.fileCancel) {
      upload = undefined;
    } else if (type === carveraFrameType.fileData && payload.length >= 4) {
      // A packet that is repeated or out of turn is dropped, and isn't asked for again.
      if (upload.packets === undefined || view.getUint32(0) !== upload.next) return;
      upload.chunks.push(payload.slice(4));
      upload.next += 1;
      // With 3 packets, the third raises `next` to 4, which ends the upload.
      if (upload.next <= upload.packets) askFor(upload.next);
      else endUpload(upload);
    }
  }

  // Checks the whole file and stores it under its path, or tells the client that it is cancelled.
  // The upload is cleared first, so that the mill is free for another either way.
  function endUpload({ path, md5, chunks }: Upload): void {
    upload = undefined;
    const bytes = concatBytes(chunks);
    // One bit is changed before the check, so that the MD5 no longer fits and the upload is
    // refused.
    if (faults.damagePacket) bytes[0]! ^= 1;
    faults.damagePacket = false;
    if (md5Hex(bytes) !== md5) {
      client?.send(carveraFrameType.fileCancel);
      return;
    }
    const text = new TextDecoder().decode(bytes);
    // This damage comes after the check: the client hears of success, and only the stored text
    // differs.
    files.set(path, faults.damageUpload ? `${text} ` : text);
    faults.damageUpload = false;
    client?.send(carveraFrameType.fileEnd);
  }

  const isAtRest = () => !client && !controller.player && controller.queue.length === 0;

  return {
    controller,
    files,
    faults,
    open,
    step: (milliseconds: number) => controller.step(milliseconds),
    /** Hangs up, as when the network fails. The mill itself goes on. */
    drop: () => client?.end(),
    isFree: () => client === undefined,
    isTakingProgram: () => upload !== undefined,
    /** Lets time pass by itself until nobody is connected and the mill rests. */
    run(): void {
      // With `stepPerAsk` the questions alone move the time, and a timer would add to it. A second
      // call while the timer runs does nothing.
      if (isRunning || stepPerAsk !== undefined) return;
      isRunning = true;
      let last = performance.now();
      const stop = every(TICK, () => {
        const now = performance.now();
        // The time that really passed is used and not `TICK`, so that late timers don't slow the
        // mill down.
        controller.step(now - last);
        last = now;
        // The first tick already ends the timer if nobody is connected and nothing is queued, and
        // `run` has to be called again later.
        if (!isAtRest()) return;
        isRunning = false;
        stop();
      });
    },
  };
}

const TICK = 20; // milliseconds
