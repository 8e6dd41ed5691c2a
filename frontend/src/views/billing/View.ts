import { lazy } from "react";

export default lazy(() => import("./Billing"));

declare module "../../navigation" {
  interface Views {
    billing: true;
  }
}
