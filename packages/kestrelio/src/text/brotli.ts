/*
 * Turns a Brotli stream into bytes. `run` reads the window size and then one meta-block after
 * another: metadata is skipped, stored bytes are appended, and the rest goes to `metaBlock`, which
 * reads the prefix codes and then carries out commands that insert literals and copy earlier
 * output or a dictionary word. One bit reader and one output are shared by all steps, and the
 * block kinds read from the same reader, so reads must happen in the order of the format. The last
 * four distances also outlive a meta-block. Input that breaks the rules ends in a `BrotliError`.
 */
import { _Bits } from './bits.ts';
import { _words } from './brotli-dictionary.ts';
import { BrotliError } from './brotli-error.ts';
import {
  _COMMANDS,
  _CONTEXTS,
  affixes,
  blockLengths,
  codeLengthBits,
  codeLengthOrder,
  codeLengthValues,
  transforms,
  wordCountBits,
} from './brotli-tables.ts';
import { _Output } from './output.ts';
import { _prefixCode, type PrefixCode } from './prefix-code.ts';

/*
 * Decodes Brotli streams (RFC 7932), in which WOFF2 fonts hold their tables.
 */

/** What a Brotli stream holds. Bytes after it are ignored. */
export function decodeBrotli(data: Uint8Array): Uint8Array<ArrayBuffer> {
  return new _Decoder(data).run();
}

const cutShort = 'the data ends early';

/**
 * A read moves `br`, so two reads can't be swapped without changing what both of them mean.
 */
export class _Decoder {
  readonly br: _Bits;
  readonly out: _Output;

  constructor(data: Uint8Array) {
    this.br = new _Bits(data);
    this.out = new _Output(4 * data.length);
  }

  run(): Uint8Array<ArrayBuffer> {
    const { br } = this;
    const window = 2 ** this.#windowBits() - 16;
    // The newest distance stands last, so a stream that reuses a distance before it has told one
    // gets 4.
    const distances = [16, 15, 11, 4];
    for (let isLast = false; !isLast;) {
      isLast = br.bits(1) === 1;
      // Just a last meta-block has this second bit. When set, the block is empty and has no
      // length.
      if (isLast && br.bits(1) === 1) break;
      // Gives 4, 5 or 6 digits for a length. The fourth value, 7, marks metadata instead.
      const nibbles = br.bits(2) + 4;
      if (nibbles === 7) {
        this.#skipMetadata();
        continue;
      }
      const length = this.#bytesOrNibbles(nibbles, 4, 4, 'an invalid length of a meta-block') + 1;
      // The bit for stored bytes exists only if this isn't the last meta-block, so `isLast` must
      // be tested before it is read.
      if (!isLast && br.bits(1) === 1) this.out.append(this.#wholeBytes(length));
      else this.metaBlock(length, window, distances);
    }
    this.byteBoundary();
    return this.out.done();
  }

  /**
   * Yields 16 for a single zero bit, 18 to 24 for a `high` of 1 to 7, and otherwise 17 or 10 to
   * 15. A `low` of 2, for example, gives 10.
   */
  #windowBits(): number {
    const { br } = this;
    if (br.bits(1) === 0) return 16;
    const high = br.bits(3);
    if (high !== 0) return 17 + high;
    const low = br.bits(3);
    if (low === 1) throw new BrotliError('an invalid window size');
    return low === 0 ? 17 : 8 + low;
  }

  #skipMetadata(): void {
    if (this.br.bits(1) === 1) throw new BrotliError('a reserved bit that is set');
    const bytes = this.br.bits(2);
    // Zero bytes of length mean no metadata at all, so the 1 is added only when a length was told.
    // `#wholeBytes` still runs then, as it also moves to the byte boundary.
    const length = bytes && this.#bytesOrNibbles(bytes, 8, 1, 'an invalid length of metadata') + 1;
    this.#wholeBytes(length);
  }

  /** A number in several digits, of which those beyond the `least` first must be needed. */
  #bytesOrNibbles(digits: number, width: number, least: number, problem: string): number {
    let value = 0;
    for (let digit = 0; digit < digits; digit += 1) {
      const next = this.br.bits(width);
      // The lowest digit comes first, so a zero in the last one adds nothing and the number would
      // have fitted into fewer digits. With just the `least` number of digits a zero is allowed.
      if (next === 0 && digit === digits - 1 && digits > least) throw new BrotliError(problem);
      value += next * 2 ** (width * digit);
    }
    return value;
  }

  #wholeBytes(length: number): Uint8Array {
    this.byteBoundary();
    // The position must be taken after the move to the byte boundary. The result is a view of the
    // reader's bytes, not a copy.
    const { data, pos } = this.br;
    if (pos + length > data.length) throw new BrotliError(cutShort);
    this.br.pos += length;
    return data.subarray(pos, pos + length);
  }

  /** Moves to the next whole byte. The bits in between must be zero. */
  byteBoundary(): void {
    if (this.br.byteBoundary() !== 0) throw new BrotliError('padding bits that are not zero');
    if (this.br.overrun()) throw new BrotliError(cutShort);
  }

  /**
   * A number from 0 to 255: after a set bit, three bits tell how many more follow. If they read as
   * 3 and the next three bits as 5, the result is 8 + 5 = 13.
   */
  varUint8(): number {
    if (this.br.bits(1) === 0) return 0;
    const bits = this.br.bits(3);
    return 2 ** bits + this.br.bits(bits);
  }

  prefixCode(alphabet: number): PrefixCode {
    // The value 1 marks a simple code. Of the others, 0, 2 and 3 tell how many entries of
    // `codeLengthOrder` are left out at its start.
    const skipped = this.br.bits(2);
    return skipped === 1 ? this.#simpleCode(alphabet) : this.#complexCode(alphabet, skipped);
  }

  #simpleCode(alphabet: number): PrefixCode {
    const { br } = this;
    // As many bits as the largest symbol needs: 703 takes 10 in an alphabet of 704. Ten bits can
    // also tell 704 to 1023, so the range is checked below.
    const width = 32 - Math.clz32(alphabet - 1);
    const symbols = Array.from({ length: br.bits(2) + 1 }, () => br.bits(width));
    const areValid = symbols.every((symbol) => symbol < alphabet);
    if (!areValid || new Set(symbols).size < symbols.length) {
      throw new BrotliError('a simple prefix code with invalid symbols');
    }
    if (symbols.length === 1) return onlySymbol(symbols[0]!);
    // Four symbols can be arranged in two ways, so only then does one more bit choose between
    // them.
    const isSlanted = symbols.length === 4 && br.bits(1) === 1;
    const lengths = isSlanted
      ? [1, 2, 3, 3]
      : [
          [1, 1],
          [1, 2, 2],
          [2, 2, 2, 2],
        ][symbols.length - 2]!;
    const all = new Uint8Array(alphabet);
    for (const [at, symbol] of symbols.entries()) all[symbol] = lengths[at]!;
    return _prefixCode(all);
  }

  /**
   * Reads the code lengths of the alphabet, which are themselves written with the small code from
   * `#codeLengthCode`.
   */
  #complexCode(alphabet: number, skipped: number): PrefixCode {
    const { br } = this;
    const code = this.#codeLengthCode(skipped);
    const lengths = new Uint8Array(alphabet);
    // What is left of the code space, in units of the longest code, 15 bits. A length of 1 takes
    // 16,384 units and a length of 15 takes one. Reading stops once it is used up, and later
    // symbols keep length 0.
    let space = 32_768;
    // The length that symbol 16 repeats if no other than zero has been told yet.
    let previous = 8;
    let run = { length: -1, count: 0 };
    for (let at = 0; at < alphabet && space > 0;) {
      const symbol = br.symbol(code);
      if (symbol < 16) {
        lengths[at] = symbol;
        at += 1;
        run = { length: -1, count: 0 };
        // A zero takes no space and isn't remembered in `previous`, so a later 16 repeats the last
        // length that wasn't zero.
        if (symbol === 0) continue;
        previous = symbol;
        space -= 32_768 >> symbol;
        continue;
      }
      const extraBits = symbol - 14;
      const length = symbol === 16 ? previous : 0;
      // Repeats add up only while they follow each other directly and repeat the same length;
      // otherwise counting starts anew.
      if (run.length !== length) run = { length, count: 0 };
      const before = run.count;
      // A second repeat in a row multiplies the first.
      const base = before > 0 ? (before - 2) << extraBits : 0;
      run.count = base + br.bits(extraBits) + 3;
      // `run.count` is the new total of the run, of which `before` are already written. A 16 with
      // extra bits 3 gives 6; another with 1 gives (6 - 2) * 4 + 1 + 3 = 20, so 14 are added.
      const added = run.count - before;
      if (at + added > alphabet) throw new BrotliError('code lengths past the end of the alphabet');
      lengths.fill(length, at, at + added);
      at += added;
      if (length > 0) space -= added * 2 ** (15 - length);
    }
    // Negative space means too many codes and positive space too few. Both are refused here,
    // before a table is built.
    if (space !== 0) throw new BrotliError('an incomplete prefix code');
    return _prefixCode(lengths);
  }

  #codeLengthCode(skipped: number): PrefixCode {
    const { br } = this;
    const lengths = new Uint8Array(18);
    // Lengths of these codes go up to 5, so the space is 2 ** 5.
    let space = 32;
    for (const symbol of codeLengthOrder.slice(skipped)) {
      if (space <= 0) break;
      // The next four bits are looked at before it is known how many of them belong to the symbol.
      // `bits` then takes only those.
      if (br.n < 4) br.fill();
      const next = br.val & 15;
      br.bits(codeLengthBits[next]!);
      const length = codeLengthValues[next]!;
      lengths[symbol] = length;
      if (length > 0) space -= 32 >> length;
    }
    const used = lengths.reduce((count, length) => count + (length > 0 ? 1 : 0), 0);
    // Must come before the test of the space, since a single length doesn't fill it. That symbol
    // then costs no bits: if it is 8, an alphabet of 256 is filled without reading on.
    if (used === 1) return onlySymbol(lengths.findIndex((length) => length > 0));
    if (space !== 0) throw new BrotliError('an incomplete code of code lengths');
    return _prefixCode(lengths);
  }

  blockLength(code: PrefixCode): number {
    const symbol = this.br.symbol(code);
    return blockLengths.bases[symbol]! + this.br.bits(blockLengths.extraBits[symbol]!);
  }

  /**
   * Tells which tree serves each context. With a single tree nothing more is read and the map
   * stays all zero.
   */
  contextMap(size: number): readonly [map: Uint8Array, trees: number] {
    const { br } = this;
    const map = new Uint8Array(size);
    const trees = this.varUint8() + 1;
    if (trees === 1) return [map, 1];
    const longestRun = br.bits(1) === 1 ? br.bits(4) + 1 : 0;
    const code = this.prefixCode(trees + longestRun);
    for (let at = 0; at < size;) {
      const symbol = br.symbol(code);
      // Symbols up to `longestRun` stand for zeros, which the new array already holds, so only
      // greater ones are written. With a `longestRun` of 2, symbol 5 stores 3, and symbol 2 with
      // extra bits 1 skips 2 ** 2 + 1 = 5 entries.
      if (symbol > longestRun) map[at] = symbol - longestRun;
      at += symbol === 0 || symbol > longestRun ? 1 : 2 ** symbol + br.bits(symbol);
      if (at > size) throw new BrotliError('a context map that runs past its end');
    }
    if (br.bits(1) === 1) undoMoveToFront(map);
    return [map, trees];
  }

  /** Decodes a compressed meta-block. `distances` are the last four, which the next meta-block goes on with. */
  metaBlock(length: number, window: number, distances: number[]): void {
    const { br, out } = this;
    // The constructors read from the stream, so these three must be made in this order and before
    // the fields below.
    const literals = new BlockKind(this);
    const commands = new BlockKind(this);
    const copies = new BlockKind(this);
    const postfixBits = br.bits(2);
    const directCount = br.bits(4) << postfixBits;
    const modes = Array.from({ length: literals.types }, () => _CONTEXTS[br.bits(2)]!);
    // Each type of literal block has 64 contexts, and each type of distance block has 4.
    const [literalMap, literalTrees] = this.contextMap(64 * literals.types);
    const [distanceMap, distanceTrees] = this.contextMap(4 * copies.types);
    const codes = (count: number, alphabet: number) =>
      Array.from({ length: count }, () => this.prefixCode(alphabet));
    const literalCodes = codes(literalTrees, 256);
    const commandCodes = codes(commands.types, 704);
    const distanceCodes = codes(distanceTrees, 16 + directCount + (48 << postfixBits));

    const end = out.length + length;
    while (out.length < end) {
      commands.next();
      // A command has five numbers in the table: base and extra bits of the inserted length, the
      // same for the copied one, and the context of the distance. A negative context means that
      // the last distance is used and no code is read.
      const row = 5 * br.symbol(commandCodes[commands.type]!);
      const inserted = _COMMANDS[row]! + br.bits(_COMMANDS[row + 1]!);
      const copied = _COMMANDS[row + 2]! + br.bits(_COMMANDS[row + 3]!);
      const context = _COMMANDS[row + 4]!;
      if (out.length + inserted > end)
        throw new BrotliError('literals past the end of a meta-block');
      out.reserve(inserted);
      for (let count = 0; count < inserted; count += 1) {
        literals.next();
        const mode = modes[literals.type]!;
        const at = out.length;
        const last = at > 0 ? out.buf[at - 1]! : 0;
        const earlier = at > 1 ? out.buf[at - 2]! : 0;
        // The context comes from the last two bytes of the output, with zeros before its start, so
        // literals have to be pushed one by one.
        const tree = literalMap[64 * literals.type + (mode[last]! | mode[256 + earlier]!)]!;
        out.push(br.symbol(literalCodes[tree]!));
        // Tested for each literal, so that a stream cut short stops here and isn't decoded on
        // until the length is reached.
        if (br.overrun()) throw new BrotliError(cutShort);
      }
      // Literals may fill the meta-block. The copy of the last command is then dropped, and no
      // distance is read for it.
      if (out.length === end) break;

      let distance = distances.at(-1)!;
      let isRepeated = context < 0;
      if (!isRepeated) {
        copies.next();
        const code = br.symbol(distanceCodes[distanceMap[4 * copies.type + context]!]!);
        isRepeated = code === 0;
        distance = this.#distance(code, distances, postfixBits, directCount);
      }
      if (br.overrun()) throw new BrotliError(cutShort);
      const reach = Math.min(window, out.length);
      // A distance beyond what can be copied names a dictionary word. With 100 bytes written and a
      // larger window, 101 is reference 0. Such distances aren't added to the last four.
      if (distance > reach) {
        out.append(dictionaryWord(copied, distance - reach - 1));
      } else {
        if (out.length + copied > end) throw new BrotliError('a copy past the end of a meta-block');
        if (!isRepeated) {
          // Changes the array that `run` passed in, which carries the distances to the next
          // meta-block. A repeated distance isn't added again.
          distances.shift();
          distances.push(distance);
        }
        out.copy(distance, copied);
      }
      // A word is tested only after it is appended, since its change may make it longer or shorter
      // than `copied`.
      if (out.length > end) throw new BrotliError('a word past the end of a meta-block');
    }
  }

  #distance(
    code: number,
    distances: readonly number[],
    postfixBits: number,
    directCount: number,
  ): number {
    if (code < 16) {
      // Codes 0 to 3 take one of the last four as it is, 4 to 9 alter the newest and 10 to 15 the
      // one before it. With a newest of 3, code 8 gives 3 - 3 = 0, which is refused.
      const { back, change } = nearDistances[code]!;
      const distance = distances.at(-back)! + change;
      if (distance <= 0) throw new BrotliError('a distance that is not positive');
      return distance;
    }
    const indirect = code - 16 - directCount;
    // Codes from 16 on first tell the distances 1 to `directCount` directly.
    if (indirect < 0) return code - 15;
    const extraBits = 1 + (indirect >>> (postfixBits + 1));
    // Without postfix bits or direct codes, code 16 covers the distances 1 and 2, 17 covers 3 and
    // 4, and 18, with two extra bits, 5 to 8.
    const offset = (2 + ((indirect >>> postfixBits) & 1)) * 2 ** extraBits - 4;
    const low = indirect & ((1 << postfixBits) - 1);
    return (offset + this.br.bits(extraBits)) * 2 ** postfixBits + low + directCount + 1;
  }
}

/** Distances that are told by one of the last four: which one, and by how much they differ. */
const nearDistances = [
  ...[1, 2, 3, 4].map((back) => ({ back, change: 0 })),
  ...[1, 2].flatMap((back) => [-1, 1, -2, 2, -3, 3].map((change) => ({ back, change }))),
];

/** A code that takes no bits. */
const onlySymbol = (symbol: number): PrefixCode => ({
  table: Int32Array.of(symbol * 32),
  rootBits: 0,
});

/** Literals, commands and distances each come in blocks, and the type of a block tells its codes. */
class BlockKind {
  readonly types: number;
  type = 0;
  #previous = 1;
  /**
   * With a single type the constructor returns early, and this never counts down to zero, so
   * `next` never needs the codes that are missing.
   */
  #left = Infinity;
  readonly #decoder: _Decoder;
  readonly #typeCode: PrefixCode | undefined;
  readonly #lengthCode: PrefixCode | undefined;

  constructor(decoder: _Decoder) {
    this.#decoder = decoder;
    this.types = decoder.varUint8() + 1;
    if (this.types === 1) return;
    this.#typeCode = decoder.prefixCode(this.types + 2);
    this.#lengthCode = decoder.prefixCode(26);
    // The first block is of type 0 without being told so; only its length is read.
    this.#left = decoder.blockLength(this.#lengthCode);
  }

  /** Counts one item, and first switches to the next block if this one is used up. */
  next(): void {
    if (this.#left === 0) {
      const code = this.#decoder.br.symbol(this.#typeCode!);
      // Code 0 goes back to the type before, 1 goes on to the next one, around the end, and others
      // name the type plus 2. `#previous` may change only after this.
      const type =
        code === 0 ? this.#previous : code === 1 ? (this.type + 1) % this.types : code - 2;
      this.#previous = this.type;
      this.type = type;
      this.#left = this.#decoder.blockLength(this.#lengthCode!);
    }
    this.#left -= 1;
  }
}

/**
 * An index picks a value from the list and moves it to the front. The indices 2, 2, 0 become 2, 1,
 * 1. The map is changed in place.
 */
function undoMoveToFront(map: Uint8Array): void {
  const values = Array.from({ length: 256 }, (_, value) => value);
  for (const [at, index] of map.entries()) {
    const [value] = values.splice(index, 1);
    values.unshift(value!);
    map[at] = value!;
  }
}

const MAX_WORD = 24;

function dictionaryWord(length: number, reference: number): Uint8Array {
  const bits = wordCountBits[length] ?? 0;
  if (bits === 0) throw new BrotliError('a word of a length that the dictionary lacks');
  // Words are stored by length, shorter ones first, so this adds up the bytes before those of
  // `length`. `count &&` keeps lengths without words from counting as one word.
  const start = wordCountBits
    .slice(0, Math.min(length, MAX_WORD))
    .reduce((sum, count, shorter) => sum + (count && shorter * 2 ** count), 0);
  // The low bits of the reference choose the word, the rest its change: with 10 bits, 2053 means
  // word 5 and change 2.
  const at = start + length * (reference % 2 ** bits);
  return _transform(_words().subarray(at, at + length), Math.floor(reference / 2 ** bits));
}

/** A word of the dictionary as a stream wants it: shortened, with capitals, between other characters. */
export function _transform(word: Uint8Array, index: number): Uint8Array {
  // Three numbers in a row make up one change. An index past the end gives an empty slice, and so
  // an undefined `kind`.
  const [before, kind, after] = transforms.slice(3 * index, 3 * index + 3);
  if (kind === undefined) throw new BrotliError('an unknown change of a word');
  return Uint8Array.from([...affixBytes[before!]!, ...changed(word, kind), ...affixBytes[after!]!]);
}

const affixBytes = affixes.map((affix) => new TextEncoder().encode(affix));

function changed(word: Uint8Array, kind: number): Uint8Array {
  // Drops `kind` bytes from the end. Without the lower limit, a word of 4 bytes less 5 would end
  // at -1, which `subarray` counts from the end, leaving 3 bytes.
  if (kind < 10) return word.subarray(0, Math.max(0, word.length - kind));
  if (kind > 11) return word.subarray(kind - 11);
  // Copied because `word` may be a view into the dictionary, which `upperCase` would otherwise
  // alter.
  const capitals = Uint8Array.from(word);
  for (let at = 0; at < word.length;) {
    at += upperCase(capitals, at);
    // Kind 10 changes the first character alone, 11 all of them.
    if (kind === 10) break;
  }
  return capitals;
}

/** Makes a character a capital by the standard's own rule, which isn't Unicode's. Returns how many bytes the character has. */
function upperCase(word: Uint8Array, at: number): number {
  const byte = word[at]!;
  if (byte < 192) {
    if (byte >= 97 && byte <= 122) word[at]! ^= 32;
    return 1;
  }
  // A word may end within a character: typed arrays ignore what is written past their end.
  if (byte < 224) {
    word[at + 1]! ^= 32;
    return 2;
  }
  word[at + 2]! ^= 5;
  return 3;
}
