import react from "@vitejs/plugin-react";
import tailwindcss from "@tailwindcss/vite";
import { defineConfig } from "vitest/config";

// Libraries and the shell's bindings keep chunks of their own: a changed view then changes few files.
const chunks = [
  { name: "react-vendor", test: /node_modules\/(react|react-dom|scheduler)\// },
  { name: "shell", test: /src\/shell\// },
  { name: "query-vendor", test: /node_modules\/@tanstack\// },
  { name: "icons-vendor", test: /node_modules\/lucide-react\// },
  { name: "vendor", test: /node_modules\// },
  // Each further file that the first page needs costs it time.
  { name: "start", tags: ["$initial" as const] },
];

export default defineConfig({
  plugins: [react(), tailwindcss()],
  server: { port: 1420, strictPort: true },
  build: {
    target: "safari16",
    // The page's security policy allows neither inline scripts nor inline files.
    assetsInlineLimit: 0,
    // What the libraries ask for in return, beside the notices in "public".
    license: { fileName: "notices/libraries.md" },
    modulePreload: { polyfill: false },
    cssCodeSplit: false,
    chunkSizeWarningLimit: 1500,
    rolldownOptions: {
      output: {
        codeSplitting: {
          groups: chunks.map((chunk, index) => ({ ...chunk, priority: chunks.length - index })),
        },
        assetFileNames: ({ names }) =>
          names[0]?.endsWith(".css") ? "assets/index-[hash].css" : "assets/[name]-[hash][extname]",
      },
    },
  },
  test: {
    environment: "jsdom",
    setupFiles: ["test/setup.ts"],
    include: ["src/**/*.test.{ts,tsx}", "test/**/*.test.{ts,tsx}"],
    restoreMocks: true,
    // Only a failure takes this long; a busy machine may need it.
    testTimeout: 60_000,
    hookTimeout: 60_000,
    maxWorkers: "50%",
  },
});
