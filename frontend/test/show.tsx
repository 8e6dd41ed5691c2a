import { QueryClientProvider } from "@tanstack/react-query";
import { render } from "@testing-library/react";
import type { ReactNode } from "react";
import { queries } from "../src/queries";
import { Questions } from "../src/ui/questions";
import { Toasts } from "../src/ui/toasts";

/** Renders a view with all that the page puts around it. */
export const show = (view: ReactNode) =>
  render(
    <QueryClientProvider client={queries}>
      {view}
      <Questions />
      <Toasts />
    </QueryClientProvider>,
  );
