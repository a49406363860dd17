import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Plugin } from "vite";
import { decoderFiles } from "./site.ts";

const LIBRARIES = join(import.meta.dirname, "../node_modules/three/examples/jsm/libs");

/** The mesh and texture decoders that come with the 3D library, by their paths in the site. */
export function readDecoderFiles(): [path: string, content: string | Uint8Array][] {
  return Object.entries(decoderFiles).map(([path, file]) => {
    const content = readFileSync(join(LIBRARIES, file));
    return [path, file.endsWith("basis_transcoder.js") ? withoutEval(`${content}`) : content];
  });
}

/**
 * The texture decoder writes the functions between WebAssembly and the page as texts and has these
 * evaluated, which the site's policy forbids. In their place come functions that do the same.
 */
function withoutEval(decoder: string): string {
  return EVALUATED.reduce((code, [text, plain]) => {
    if (!text.test(code)) throw new Error("The texture decoder evaluates other texts than it did");
    return code.replace(text, () => `\n/* Changed: the original evaluates a text here. */${plain}`);
  }, decoder);
}

/** What the decoder evaluates, and what does so without; both know the names around them. */
const EVALUATED: readonly [text: RegExp, plain: string][] = [
  [
    /let\[args,invokerFnBody\]=.*?newFunc\(Function,args\)\(\.\.\.closureArgs\);/,
    `
var invokerFn = function (...given) {
  if (given.length !== argCount - 2) {
    throwBindingError(humanName + " called with " + given.length + " arguments, expected " + (argCount - 2));
  }
  var types = argTypes.slice(isClassMethodFunc ? 1 : 2);
  var destructors = needsDestructorStack ? [] : null;
  var wired = (isClassMethodFunc ? [this, ...given] : given).map((value, at) => types[at].toWireType(destructors, value));
  var result = cppInvokerFunc(cppTargetFunc, ...wired);
  if (destructors) runDestructors(destructors);
  else types.forEach((type, at) => type.destructorFunction?.(wired[at]));
  if (returns) return argTypes[0].fromWireType(result);
};
`,
  ],
  [
    /var functionBody=`return function \(obj, func.*?newFunc\(Function,params\)\(\.\.\.args\);/,
    `
var invokerFunction = function (obj, func, destructorsRef, args) {
  var given = types.map((type, at) => type.readValueFromPointer(args + at * GenericWireTypeSize));
  var result = kind === 1 ? new func(...given) : func.call(...(kind === 0 ? [obj] : []), ...given);
  if (!retType.isVoid) return emval_returnValue(retType, destructorsRef, result);
};
`,
  ],
];

/**
 * The library's loaders name their decoders relative to their own files, which would make the bundle
 * carry them a second time. Our loaders are always told where the decoders lie.
 */
export const decodersByAddress: Plugin = {
  name: "decoders-by-address",
  enforce: "pre",
  transform(code, id) {
    if (!/\/loaders\/(DRACO|KTX2)Loader\.js$/.test(id)) return undefined;
    const own = /new URL\( '\.\.\/libs\/[^']+', import\.meta\.url \)\.toString\(\)/g;
    return { code: code.replace(own, '""'), map: null };
  },
};
