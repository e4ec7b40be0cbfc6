// What the compiler for stylesheets takes and gives.
/// <reference types="node" />

export interface Options {
  /** The stored form, which the renderer reads, or JSON. 'none' gives warnings only. @default 'bincode' */
  outputType?: 'bincode' | 'json' | 'none';
  /** Goes in front of the tag names in selectors. @default 'zt-' */
  tagNamePrefix?: string;
}

export interface CompileOptions extends Options {
  /** The texts of the stylesheets by their paths, which are written as imports name them, without './'. */
  src: Record<string, Buffer>;
}

export interface CompileSingleOptions extends Options {
  /** Several texts are joined. */
  fileName: string | string[];
  fileContent: Buffer;
}

export interface Position {
  /** Counts from 0. */
  line: number;
  /** Counts from 1. */
  column: number;
}

export interface Warning {
  start: Position;
  end: Position;
  message: string;
}

export interface CompiledFile {
  /** Null if the `outputType` is 'none'. */
  content: Buffer | null;
  warnings: Warning[];
}

export interface Compiled {
  /** By the paths in `src`. */
  files: Record<string, CompiledFile>;
  /** Which stylesheet imports which, for `appendStyleSheetIndex` of a page. Null if the `outputType` is 'none'. */
  importIndex: Buffer | null;
}

export function compileSync(options: CompileOptions): Compiled;
/** Beside the thread of the scripts. Until the promise has settled, change or transfer none of the Buffers. */
export function compile(options: CompileOptions): Promise<Compiled>;
export function compileSingleSync(options: CompileSingleOptions): CompiledFile;
/** Beside the thread of the scripts. */
export function compileSingle(options: CompileSingleOptions): Promise<CompiledFile>;
