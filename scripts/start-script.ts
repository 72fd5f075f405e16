import { createHash } from "node:crypto";
import type { Plugin } from "vite";

/** Where the start's script leaves what the parts that load late build on. */
const SHARED = "startParts";

/**
 * Makes a page's entry a plain script: the engine can keep what it has made of one for the next start, but not of a module.
 * The parts that load late are modules still. They import what they share with the entry from a small module in its place,
 * which hands on what the script left.
 */
export const startScript: Plugin = {
  name: "start-script",
  generateBundle: {
    order: "post",
    handler(_, bundle) {
      const chunk = Object.values(bundle).find((part) => part.type === "chunk" && part.isEntry);
      const page = Object.values(bundle).find(({ fileName }) => fileName.endsWith(".html"));
      if (chunk?.type !== "chunk" || page?.type !== "asset") throw new Error("there is no entry or no page");
      if (chunk.imports.length > 0) throw new Error(`the start's script imports ${chunk.imports.join()}`);

      let { code } = chunk;
      const names: string[] = [];
      const shared: string[] = [];
      for (const node of this.parse(code).body.toReversed()) {
        if (node.type !== "ExportNamedDeclaration") continue;
        for (const { exported, local } of node.specifiers) {
          if (exported.type !== "Identifier" || local.type !== "Identifier")
            throw new Error("an export has no plain name");
          names.push(exported.name);
          shared.push(`${exported.name}:${local.name}`);
        }
        code = code.slice(0, node.start) + code.slice(node.end);
      }
      // In a frame of the page the script does nothing: it is asked for there once more to be kept.
      const source = `(()=>{"use strict";if(window!==top)return;const importMeta={url:document.currentScript.src};${code.replaceAll("import.meta", "importMeta")};window.${SHARED}={${shared.join()}}})();`;
      const hash = createHash("sha256").update(source).digest("base64url").slice(0, 8);
      const fileName = `assets/start-${hash}.js`;
      this.emitFile({ type: "asset", fileName, source });

      const locals = names.map((name, at) => `${name}:p${at}`).join();
      const exports = names.map((name, at) => `p${at} as ${name}`).join();
      chunk.code = `const{${locals}}=window.${SHARED};export{${exports}};`;
      page.source = `${page.source}`.replace(
        `<script type="module" crossorigin src="../${chunk.fileName}">`,
        `<script defer src="../${fileName}">`,
      );
      if (!page.source.includes(fileName)) throw new Error("the page doesn't ask for its script as expected");
    },
  },
};
