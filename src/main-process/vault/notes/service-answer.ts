export type ServiceAnswer<Data extends object> = ({ success: true } & Data) | { success: false; error: string }
